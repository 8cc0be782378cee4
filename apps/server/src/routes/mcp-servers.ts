// The MCP servers that the engine is given. They are the same for every workspace: the one in the path
// keeps the audit log and has its engine told at once. A server that is removed or switched off is
// stopped in the other projects too. No response shows a server's secrets.
import { PUBLIC_NPM_REGISTRY, PUBLIC_PYPI_INDEX } from "@ombrelay/foundation/build/build-settings";
import { serverRoots } from "@ombrelay/foundation/layout/folder-layout";
import { isRecord } from "@ombrelay/foundation/values/plain-object";
import { textOf, textsIn } from "@ombrelay/foundation/values/texts";
import { checkEntryDownload } from "../agent/connectors/checks.ts";
import { addMcp, removeMcp, setMcpEnabled } from "../agent/connectors/entries.ts";
import { listMcp } from "../agent/connectors/layers.ts";
import { validateMcpName } from "../agent/skills/validators.ts";
import { emitReloadEvent, type ReloadTrigger } from "../core/changes/reload-events.ts";
import {
  type WorkspaceWrite,
  type WriteContext,
  workspaceWrite,
} from "../core/changes/write-steps.ts";
import { isProject, type WorkspaceInfo } from "../core/config/workspace-info.ts";
import { resolveWorkspaceOpencodeConnection } from "../core/engine-client/addresses.ts";
import { readJsonObjectBody } from "../core/http/bodies.ts";
import { ApiError, invalidPayload, jsonResponse } from "../core/http/errors.ts";
import { externalFetch } from "../core/http/outbound.ts";
import { readRuntimeOpencodeConfig, runtimeMcpMap } from "../core/state/engine-record.ts";
import { ombrelayConfigPath } from "../core/workspaces/chat-folders.ts";
import { redactMcpItems, withStoredSecrets } from "../engine/configuration/secret-masking.ts";
import {
  deleteEngineMcpRegistration,
  engineMcpSyncStateInState,
} from "../engine/hosting/mcp-evidence.ts";
import {
  disconnectMcpFromOpencodeEngine,
  syncRuntimeMcpToOpencodeEngine,
} from "../engine/hosting/mcp-registration.ts";
import { signOutOfMcpServer } from "../engine/hosting/mcp-sign-out.ts";
import { exportExtensions } from "../features/extensions/extensions-export.ts";
import type { WorkspaceNeeds } from "./needs.ts";
import type { RouteHandlers } from "./table.ts";

type EntryChange = { became: ReloadTrigger["action"]; isOff: boolean };

export function createMcpServerRoutes({
  config,
  workspaceOf,
  resolveWorkspace,
}: WorkspaceNeeds): RouteHandlers {
  const listMcpForClient = async () => ({ items: redactMcpItems(await listMcp(config)) });

  /** A failure is ignored: the engine gets the stored entry at its next reload. */
  const register = (workspace: WorkspaceInfo, name: string) =>
    syncRuntimeMcpToOpencodeEngine(config, workspace, {
      onlyNames: [name],
      throwOnFailure: false,
    }).catch(() => {});
  const disconnect = (workspace: WorkspaceInfo, name: string) => {
    deleteEngineMcpRegistration(config, undefined, workspace, name);
    return disconnectMcpFromOpencodeEngine(config, workspace, name).catch(() => {});
  };

  /** The other projects of the workspace's engine, or of the server's own. */
  const otherProjects = (workspace: WorkspaceInfo) => {
    const engineOf = (one: WorkspaceInfo) =>
      resolveWorkspaceOpencodeConnection(config, one).baseUrl;
    const engines = [engineOf(workspace), config.opencodeBaseUrl];
    return config.workspaces.filter(
      (other) => other.id !== workspace.id && isProject(other) && engines.includes(engineOf(other)),
    );
  };

  /** `change` returns what became of the entry, or undefined when it is as it was. */
  const entryWrite = (
    { workspace, reloadEvents }: WriteContext & { workspace: WorkspaceInfo },
    name: string,
    { action, asks, did }: { action: string; asks: string; did: string },
    change: () => Promise<EntryChange | undefined>,
  ): WorkspaceWrite => {
    const record = ombrelayConfigPath(workspace.path);
    return {
      action,
      approval: { summary: `${asks} MCP ${name}`, paths: [record] },
      async change() {
        const changed = await change();
        const done = {
          audit: { target: record, summary: `${did} MCP ${name}` },
          answer: listMcpForClient,
        };
        if (!changed) return { ...done, reload: [] };
        const trigger: ReloadTrigger = { type: "mcp", name, action: changed.became };
        const others = changed.isOff ? otherProjects(workspace) : [];
        const tell = changed.became === "removed" ? disconnect : register;
        const told = [workspace, ...others.filter(({ missing }) => !missing)];
        await Promise.all(told.map((one) => tell(one, name)));
        for (const other of others) emitReloadEvent(reloadEvents, other, "mcp", trigger);
        return { ...done, reload: [{ reason: "mcp", trigger }] };
      },
    };
  };

  return {
    "GET /workspace/:id/mcp": async (context) => {
      const workspace = await workspaceOf(context);
      const engineSync = engineMcpSyncStateInState(config, undefined, workspace);
      return jsonResponse({ ...(await listMcpForClient()), engineSync });
    },

    "GET /workspace/:id/mcp/:name/download": async (context) => {
      await workspaceOf(context);
      const { name } = context.params;
      const found = (await listMcp(config)).find((item) => item.name === name);
      if (!found) throw new ApiError(404, "mcp_not_found", `MCP not found: ${name}`);
      const registries = { npm: PUBLIC_NPM_REGISTRY, pypi: PUBLIC_PYPI_INDEX };
      const failure = await checkEntryDownload(found.config, externalFetch, registries);
      return jsonResponse({ failure });
    },

    // It only reads, so it works on a read-only server and with any client's token.
    "POST /workspace/:id/extensions/export": async (context) => {
      await workspaceOf(context);
      const body = await readJsonObjectBody(context.request);
      const [skills, mcps] = [textsIn(body["skills"]), textsIn(body["mcps"])];
      if (skills.length + mcps.length === 0) {
        throw invalidPayload("At least one skill or mcp name is required");
      }
      return jsonResponse(await exportExtensions({ config, skills, mcps }));
    },

    "POST /workspace/:id/mcp": workspaceWrite(resolveWorkspace, async (write) => {
      const body = await write.readBody();
      const name = textOf(body["name"]) ?? "";
      const { config: entry } = body;
      if (!isRecord(entry)) throw invalidPayload("MCP config is required");
      const verb = { action: "mcp.add", asks: "Add", did: "Added" };
      return entryWrite(write, name, verb, async () => {
        const stored = runtimeMcpMap(await readRuntimeOpencodeConfig(config))[name];
        const { action } = await addMcp(config, name, withStoredSecrets(entry, stored));
        return { became: action, isOff: entry["enabled"] === false };
      });
    }),

    "DELETE /workspace/:id/mcp/:name": workspaceWrite(resolveWorkspace, async (write) => {
      const { name = "" } = write.params;
      const verb = { action: "mcp.remove", asks: "Remove", did: "Removed" };
      return entryWrite(write, name, verb, async () =>
        (await removeMcp(config, name)) ? { became: "removed", isOff: true } : undefined,
      );
    }),

    "POST /workspace/:id/mcp/:name/enabled": workspaceWrite(resolveWorkspace, async (write) => {
      const { name = "" } = write.params;
      const { enabled } = await write.readBody();
      if (typeof enabled !== "boolean") throw invalidPayload("enabled must be a boolean");
      const verb = enabled
        ? { action: "mcp.enable", asks: "Enable", did: "Enabled" }
        : { action: "mcp.disable", asks: "Disable", did: "Disabled" };
      return entryWrite(write, name, verb, async () => {
        if (!(await setMcpEnabled(config, name, enabled))) {
          const message = `MCP ${name} not found in workspace config`;
          throw new ApiError(404, "mcp_not_found", message);
        }
        return { became: "updated", isOff: !enabled };
      });
    }),

    "DELETE /workspace/:id/mcp/:name/auth": workspaceWrite(
      resolveWorkspace,
      async ({ workspace, params }) => {
        const name = (params["name"] ?? "").trim();
        validateMcpName(name);
        const { mcpAuthFile } = serverRoots({ configPath: config.configPath }).files;
        return {
          action: "mcp.auth.remove",
          approval: { summary: `Logout MCP ${name}`, paths: [mcpAuthFile] },
          async change() {
            await signOutOfMcpServer(config, workspace, name);
            return {
              audit: { target: mcpAuthFile, summary: `Logged out MCP ${name}` },
              reload: [],
              answer: () => ({ ok: true }),
            };
          },
        };
      },
    ),
  };
}
