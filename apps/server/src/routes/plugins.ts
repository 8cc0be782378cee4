// The engine's plugins. They are the same for every workspace: the one in the path gets the audit
// entry and the reload event.

import { textOf } from "@ombrelay/foundation/values/texts";
import { type WorkspaceWrite, workspaceWrite } from "../core/changes/write-steps.ts";
import type { WorkspaceInfo } from "../core/config/workspace-info.ts";
import { jsonResponse } from "../core/http/errors.ts";
import { ombrelayConfigPath } from "../core/workspaces/chat-folders.ts";
import {
  clearPluginInstallFailures,
  pluginInstallFailures,
} from "../engine/configuration/plugin-failures.ts";
import {
  addPlugin,
  listPlugins,
  normalizePluginSpec,
  pluginsLeftOut,
  removePlugin,
} from "../engine/configuration/plugin-list.ts";
import type { WorkspaceNeeds } from "./needs.ts";
import type { RouteHandlers } from "./table.ts";

/**
 * `asks` words the approval, `did` the audit entry, and `trigger` is the action named in the
 * reload event.
 */
const ADD = { action: "plugins.add", asks: "Add plugin", did: "Added", trigger: "added" } as const;
const REMOVE = {
  action: "plugins.remove",
  asks: "Remove plugin",
  did: "Removed",
  trigger: "removed",
} as const;

/**
 * Adding and removing share `write`, which turns either into the steps of a workspace write. They
 * differ only in their words and in the function that changes the list.
 */
export function createPluginRoutes({
  config,
  workspaceOf,
  resolveWorkspace,
}: WorkspaceNeeds): RouteHandlers {
  /** `change` returns whether the list changed. */
  const write = (
    { path }: WorkspaceInfo,
    spec: string,
    { action, asks, did, trigger }: typeof ADD | typeof REMOVE,
    change: typeof addPlugin,
  ): WorkspaceWrite => {
    const record = ombrelayConfigPath(path);
    return {
      action,
      approval: { summary: `${asks} ${spec}`, paths: [record] },
      async change() {
        const isChanged = await change(config, spec);
        // Failures are forgotten only when the list has changed. Adding version 2 of a listed
        // plugin changes nothing, so an "offline" from version 1 stays.
        if (isChanged) clearPluginInstallFailures(config);
        const plugin = {
          type: "plugin",
          name: normalizePluginSpec(spec),
          action: trigger,
        } as const;
        // The audit entry is written even if the list stayed as it was, but the engine is asked to
        // reload only for a real change.
        return {
          audit: { target: record, summary: `${did} ${spec}` },
          reload: isChanged ? [{ reason: "plugins", trigger: plugin }] : [],
          // The answer is the list as it stands after the change, read as a GET without
          // `includeGlobal` reads it.
          answer: () => listPlugins(config, path, false),
        };
      },
    };
  };

  return {
    "GET /workspace/:id/plugins": async (context) => {
      const { path } = await workspaceOf(context);
      // Only the exact text "true" counts; "1" or an empty value leaves the global ones out.
      const includeGlobal = context.url.searchParams.get("includeGlobal") === "true";
      const listed = await listPlugins(config, path, includeGlobal);
      const leftOut = await pluginsLeftOut(config, listed.items);
      // Where a plugin is in both, the entry from `leftOut` wins, being spread last.
      const downloadFailures = { ...pluginInstallFailures(config), ...leftOut };
      return jsonResponse({ ...listed, downloadFailures });
    },

    "POST /workspace/:id/plugins": workspaceWrite(
      resolveWorkspace,
      async ({ workspace, readBody }) =>
        write(workspace, textOf((await readBody())["spec"]) ?? "", ADD, addPlugin),
    ),

    "DELETE /workspace/:id/plugins/:name": workspaceWrite(
      resolveWorkspace,
      async ({ workspace, params }) => write(workspace, params["name"] ?? "", REMOVE, removePlugin),
    ),
  };
}
