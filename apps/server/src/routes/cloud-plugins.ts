// Plugins from the organisation's marketplaces, from colleagues and from GitHub. They are installed
// for the whole app, whichever workspace is named.
import { fieldsOf, isRecord } from "@ombrelay/foundation/values/plain-object";
import { nonBlank, oneOf, textOf } from "@ombrelay/foundation/values/texts";
import type { ClaudePluginBundle } from "../agent/cloud-plugins/github/bundle.ts";
import type { Marketplace } from "../agent/cloud-plugins/install.ts";
import {
  type ImportedPluginFile,
  readInstalledCloudPlugins,
} from "../agent/cloud-plugins/record.ts";
import { agentPluginsDir } from "../agent/cloud-plugins/record-paths.ts";
import {
  type CloudPluginResolved,
  PLUGIN_STATES,
  readCloudPluginResolved,
} from "../agent/cloud-plugins/resolved.ts";
import {
  plainWrite,
  type WorkspaceChange,
  type WorkspaceWrite,
  workspaceWrite,
} from "../core/changes/write-steps.ts";
import type { WorkspaceInfo } from "../core/config/workspace-info.ts";
import { readJsonObjectBody } from "../core/http/bodies.ts";
import { ApiError, invalidPayload, jsonResponse } from "../core/http/errors.ts";
import { ombrelayConfigPath } from "../core/workspaces/chat-folders.ts";
import { syncRuntimeMcpToOpencodeEngine } from "../engine/connectors/mcp-registration.ts";
import type { WorkspaceNeeds } from "./needs.ts";
import type { RouteHandlers } from "./table.ts";

type Install = {
  resolved: CloudPluginResolved;
  marketplace?: Marketplace;
  /** How the approval and the audit entry call the plugin. */
  called: { asking: string; done: string };
  preview?: object;
  warnings?: string[];
};

const installing = () => import("../agent/cloud-plugins/install.ts");

export function createCloudPluginRoutes(needs: WorkspaceNeeds): RouteHandlers {
  const { config, workspaceOf, resolveWorkspace } = needs;
  /** The repository's plugin that the member looked at last. Its author may have changed it since. */
  let seen: { asked: string; bundle: ClaudePluginBundle } | undefined;

  const install = (workspace: WorkspaceInfo, asked: Install): WorkspaceWrite => ({
    action: "cloud_plugins.install",
    approval: approvalOf(workspace, `Install ${asked.called.asking}`),
    async change() {
      const { resolved, marketplace, preview, warnings: earlier = [] } = asked;
      const { installCloudPlugin } = await installing();
      const { item, warnings, stale } = await installCloudPlugin(config, resolved, marketplace);
      return {
        audit: auditOf(workspace, `Installed ${asked.called.done}`),
        // A share that waits for a new confirmation has no files, but the engine must drop the old ones.
        reload: [...reloadsFor(stale, "removed"), ...reloadsFor(item.files, "added")],
        async answer() {
          // After a failure the engine gets the servers at its next reload.
          await syncRuntimeMcpToOpencodeEngine(config, workspace).catch(() => {});
          return { item, preview, warnings: [...earlier, ...warnings] };
        },
      };
    },
  });

  return {
    "GET /workspace/:id/cloud-plugins": async (context) => {
      await workspaceOf(context);
      const { marketplaces, plugins, dismissedPluginIds } = await readInstalledCloudPlugins(config);
      return jsonResponse({ marketplaces, plugins, dismissedPluginIds });
    },

    "POST /workspace/:id/cloud-plugins": workspaceWrite(resolveWorkspace, async (context) => {
      const body = await context.readBody();
      const resolved = readCloudPluginResolved(body.resolved);
      const name = `cloud plugin ${resolved.plugin.name}`;
      const called = { asking: name, done: name };
      return install(context.workspace, { resolved, marketplace: marketplaceOf(body), called });
    }),

    // A dry run writes nothing, so the checks of a write only come after it.
    "POST /workspace/:id/claude-plugins": async (context) => {
      await workspaceOf(context);
      const body = await readJsonObjectBody(context.request);
      const url = nonBlank(body.url);
      if (!url) throw invalidPayload("GitHub URL is required");
      const { resolveClaudePluginBundle } = await import("../agent/cloud-plugins/github/bundle.ts");
      const source = { url, ref: textOf(body.ref) };
      const asked = JSON.stringify(source);
      const isPreview = body.dryRun === true;
      const shown = !isPreview && seen?.asked === asked ? seen.bundle : undefined;
      const bundle = shown ?? (await resolveClaudePluginBundle(source));
      const { resolved, preview, installWarnings: warnings } = bundle;
      if (isPreview) {
        seen = { asked, bundle };
        return jsonResponse({ preview });
      }
      const from = `Claude plugin ${preview.name} from`;
      const { owner, repo } = preview.source;
      const called = { asking: `${from} ${owner}/${repo}`, done: `${from} ${url}` };
      const answer = await workspaceWrite(resolveWorkspace, async ({ workspace }) =>
        install(workspace, { resolved, called, preview, warnings }),
      )(context);
      // Asked for again, it is installed as it is then.
      seen = undefined;
      return answer;
    },

    "POST /workspace/:id/cloud-plugins/states": plainWrite(async (context) => {
      await workspaceOf(context);
      const { states } = await context.readBody();
      if (!isRecord(states)) {
        throw new ApiError(400, "invalid_states", "Expected an object of plugin id to state.");
      }
      const known = Object.entries(states).flatMap(([id, value]) => {
        const state = oneOf(PLUGIN_STATES, value);
        return state ? [[id, state] as const] : [];
      });
      return { changed: await (await installing()).setCloudPluginStates(config, new Map(known)) };
    }),

    "DELETE /workspace/:id/cloud-plugins/:pluginId": workspaceWrite(
      resolveWorkspace,
      async ({ params: { pluginId = "" }, url, workspace }) => ({
        action: "cloud_plugins.remove",
        approval: approvalOf(workspace, `Remove cloud plugin ${pluginId}`),
        async change() {
          const reason = oneOf(["upstream_removed"] as const, url.searchParams.get("reason"));
          const { removeCloudPlugin } = await installing();
          const item = await removeCloudPlugin(config, pluginId, reason ?? "user");
          return {
            audit: auditOf(workspace, `Removed cloud plugin ${item.name}`),
            reload: reloadsFor(item.files, "removed"),
            answer: () => ({ item, warnings: [] }),
          };
        },
      }),
    ),
  };
}

const approvalOf = ({ path }: WorkspaceInfo, summary: string) => ({
  summary,
  paths: [ombrelayConfigPath(path), agentPluginsDir()],
});

const auditOf = ({ path }: WorkspaceInfo, summary: string) => ({
  target: ombrelayConfigPath(path),
  summary,
});

function marketplaceOf(body: Record<string, unknown>): Marketplace | undefined {
  const id = nonBlank(body.marketplaceId);
  const { name, updatedAt } = fieldsOf(body.marketplace);
  return id ? { id, name: textOf(name) ?? id, updatedAt: textOf(updatedAt) } : undefined;
}

const RELOAD_REASONS = {
  mcp: "mcp",
  skill: "skills",
  agent: "agents",
  command: "commands",
  config: "config",
} as const;

const reloadsFor = (
  files: ImportedPluginFile[],
  action: "added" | "removed",
): WorkspaceChange["reload"] =>
  files.map(({ objectType, title }) => {
    const type = oneOf(["mcp", "skill", "agent", "command"] as const, objectType) ?? "config";
    return { reason: RELOAD_REASONS[type], trigger: { type, name: title, action } };
  });
