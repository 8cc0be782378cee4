// What the agent may do with each tool of one connector.
import {
  MCP_TOOL_SETTINGS,
  type McpToolList,
  type McpToolSetting,
} from "@ombrelay/types/mcp-tool-settings";
import type { App } from "../../app/app.ts";
import { useApp } from "../../app/context.ts";
import { useLoad } from "../../app/hooks.ts";
import { Button } from "../../ui/button.tsx";
import { Dialog } from "../../ui/dialog.tsx";
import { Loaded } from "../../ui/errors.tsx";
import { Row, Rows } from "../../ui/layout.tsx";

/**
 * The `Record` type makes a setting without words a type error.
 */
const WORDS: Record<McpToolSetting, string> = {
  always_allow: "Always allow",
  ask_first: "Ask first",
  blocked: "Blocked",
};

/**
 * Listing and saving share this path, and a save adds the tool's name. A connector called "my
 * notes" gives `/app/mcp-servers/my%20notes/tools`.
 */
const toolsOf = (connector: string) =>
  `/app/mcp-servers/${encodeURIComponent(connector)}/tools` as const;

/**
 * Resolves as soon as the server has stored the setting, without waiting for the engine. When
 * storing fails it rejects, and the caller has to tell the member.
 */
export async function saveToolSetting(
  app: App,
  connector: string,
  tool: string,
  setting: McpToolSetting,
) {
  // Choosing the setting that already holds gives `changed: false` and spares the engine a reload.
  // After a real change, `sendDraft` waits for `engineReloads.settled()` before it passes a
  // message on.
  const { changed } = await app.server.ask<{ changed: boolean }>(
    `PUT ${toolsOf(connector)}/${encodeURIComponent(tool)}`,
    { setting },
  );
  // Not awaited: the reload waits until no chat runs.
  if (changed) app.engineReloads.request().catch(app.notices.fail);
}

export function ToolSettingsDialog({ connector, close }: { connector: string; close(): void }) {
  const app = useApp();
  const list = useLoad(() => app.server.ask<McpToolList>(`GET ${toolsOf(connector)}`), connector);
  // The select shows the setting from the loaded list, so only the reload brings the new one into
  // view; after a failure the stored one stays. The cast holds because the options are built from
  // `MCP_TOOL_SETTINGS`.
  const choose = (tool: string, setting: string) =>
    saveToolSetting(app, connector, tool, setting as McpToolSetting).then(
      list.reload,
      app.notices.fail,
    );
  // The tools are drawn even when the connector listed none itself, since settings made in a chat
  // can appear there. A tool without a title shows its name once, as the title.
  return (
    <Dialog
      wide
      title={`Tools of ${connector}`}
      onClose={close}
      actions={<Button onClick={() => close()}>Done</Button>}
    >
      <Loaded load={list}>
        {({ listed, tools }) => (
          <>
            {!listed && (
              <p className="soft">
                This connector didn't list its tools. Those that you always allow in a chat appear
                here.
              </p>
            )}
            <Rows>
              {tools.map(({ name, title, setting }) => (
                <Row key={name} title={title ?? name} description={title && name}>
                  <select
                    aria-label={name}
                    value={setting}
                    onChange={({ target }) => choose(name, target.value)}
                  >
                    {MCP_TOOL_SETTINGS.map((one) => (
                      <option key={one} value={one}>
                        {WORDS[one]}
                      </option>
                    ))}
                  </select>
                </Row>
              ))}
            </Rows>
          </>
        )}
      </Loaded>
    </Dialog>
  );
}
