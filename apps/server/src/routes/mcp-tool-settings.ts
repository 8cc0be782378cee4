// The member's settings for the tools of their connectors. Only the window may use these routes:
// the agent's shell has the client token too.
import { engineToolKey } from "@ombrelay/types/mcp-tool-names";
import { createMcpToolSettings } from "../agent/connectors/tool-settings.ts";
import { plainWrite } from "../core/changes/write-steps.ts";
import type { ServerConfig } from "../core/config/server-config.ts";
import { createWorkspaceOpencodeClient } from "../core/engine-client/client.ts";
import { invalidPayload, jsonResponse } from "../core/http/errors.ts";
import { isMcpToolSetting } from "../core/state/app-rows.ts";
import { engineMcpServers } from "../engine/connectors/mcp-registration.ts";
import type { PermissionAnswers } from "../engine/proxy/permission-answers.ts";
import type { RouteHandlers } from "./table.ts";

type Needs = {
  config: ServerConfig;
  permissions: Pick<PermissionAnswers, "forget" | "goBySettings">;
};

export function createMcpToolSettingsRoutes({ config, permissions }: Needs): RouteHandlers {
  const settings = createMcpToolSettings({
    config,
    readEngineServers: () => engineMcpServers(config),
  });

  return {
    "GET /app/mcp-tool-settings/resolve": async ({ url }) =>
      jsonResponse(await settings.resolve(url.searchParams.get("permission") ?? "")),

    "GET /app/mcp-servers/:server/tools": async ({ params: { server = "" } }) =>
      jsonResponse(await settings.list(server)),

    "PUT /app/mcp-servers/:server/tools/:tool": plainWrite(
      async ({ params, readBody, reloadEvents }) => {
        const { setting } = await readBody();
        if (!isMcpToolSetting(setting)) {
          throw invalidPayload("setting must be always_allow, ask_first or blocked");
        }
        const { server = "", tool = "" } = params;
        const { changed, before } = await settings.set(server, tool, setting);
        // The choice made here takes the place of an "Always allow" in a chat.
        const key = engineToolKey(server, tool);
        permissions.forget((permission) => permission === key);
        // For a mere allowance a reload would end what connectors have open, so the engine goes on
        // asking about the tool and gets its answers here.
        const isMereAllow = before === "ask_first" && setting === "always_allow";
        if (changed && !isMereAllow) reloadEvents.markChanged();
        const project = config.workspaces.find(config.engineInstances.isOurs);
        if (isMereAllow && project) {
          permissions.goBySettings(createWorkspaceOpencodeClient(config, project));
        }
        return { changed };
      },
    ),
  };
}
