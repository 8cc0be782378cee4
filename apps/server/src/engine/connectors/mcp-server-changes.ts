// Does what each change of the MCP servers asks for, through whichever route it is made.
import { messageOf } from "@ombrelay/foundation/values/errors";
import { wasToolOf } from "@ombrelay/types/mcp-tool-names";
import { forgetRemovedMcp } from "../../agent/connectors/entries.ts";
import type { ReloadEventStore } from "../../core/changes/reload-events.ts";
import type { ServerConfig } from "../../core/config/server-config.ts";
import { forgetMcpToolAllowances } from "../../core/state/app-rows.ts";
import { onMcpServersChange } from "../../core/state/engine-record.ts";
import { stopMcpServerEverywhere } from "../hosting/every-project.ts";
import type { PermissionAnswers } from "../proxy/permission-answers.ts";
import { installMcpServers } from "./mcp-installations.ts";
import { endSignInsAt } from "./mcp-sign-out.ts";

/** Returns a function that ends this. */
export const keepMcpServersCurrent = (
  config: ServerConfig,
  reloadEvents: Pick<ReloadEventStore, "markChanged">,
  permissions: Pick<PermissionAnswers, "forget">,
): (() => void) =>
  onMcpServersChange(async (changed, change) => {
    if (changed !== config) return;
    const { ended, removed, replaced } = change;
    reloadEvents.markChanged();
    for (const name of [...removed, ...replaced]) {
      // The next of its name may be another program.
      permissions.forget((permission) => wasToolOf(name, permission));
      const forget = removed.includes(name) ? forgetRemovedMcp : forgetMcpToolAllowances;
      await forget(config, name).catch((error: unknown) => {
        console.error(`[connectors] could not forget what ${name} was allowed:`, error);
      });
    }
    await Promise.all(ended.map((name) => stopMcpServerEverywhere(config, name)));
    await installMcpServers(config, change).catch((error: unknown) => {
      console.warn("[connectors] could not install new ones:", messageOf(error));
    });
    // Not waited for, since the engine may hang.
    void endSignInsAt(config, removed).catch((error: unknown) => {
      console.warn("[connectors] could not end the sign-ins at removed ones:", messageOf(error));
    });
  });
