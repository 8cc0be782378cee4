// The MCP servers that the engine is given. They are the same for every workspace: the one in the path
// keeps the audit log and has its engine told at once. No response shows a server's secrets.
import { firstOf } from "@ombrelay/foundation/async/first-of";
import { PUBLIC_NPM_REGISTRY, PUBLIC_PYPI_INDEX } from "@ombrelay/foundation/build/build-settings";
import { serverRoots } from "@ombrelay/foundation/layout/folder-layout";
import { isRecord } from "@ombrelay/foundation/values/plain-object";
import { textOf, textsIn } from "@ombrelay/foundation/values/texts";
import { checkEntryDownload } from "../agent/connectors/checks.ts";
import { addMcp, removeMcp, setMcpEnabled } from "../agent/connectors/entries.ts";
import { validateMcpName } from "../agent/connectors/entry-rules.ts";
import { listMcp } from "../agent/connectors/layers.ts";
import type { ReloadTrigger } from "../core/changes/reload-events.ts";
import { type WorkspaceWrite, workspaceWrite } from "../core/changes/write-steps.ts";
import type { WorkspaceInfo } from "../core/config/workspace-info.ts";
import { readJsonObjectBody } from "../core/http/bodies.ts";
import { ApiError, invalidPayload, jsonResponse } from "../core/http/errors.ts";
import { externalFetch } from "../core/http/outbound.ts";
import { readRuntimeOpencodeConfig, runtimeMcpMap } from "../core/state/engine-record.ts";
import { ombrelayConfigPath } from "../core/workspaces/chat-folders.ts";
import { redactMcpItems, withStoredSecrets } from "../engine/configuration/secret-masking.ts";
import { engineMcpSyncStateInState } from "../engine/connectors/mcp-evidence.ts";
import { syncRuntimeMcpToOpencodeEngine } from "../engine/connectors/mcp-registration.ts";
import { signOutOfMcpServer } from "../engine/connectors/mcp-sign-out.ts";
import { exportExtensions } from "../features/extensions/extensions-export.ts";
import type { WorkspaceNeeds } from "./needs.ts";
import type { RouteHandlers } from "./table.ts";

/**
 * The longest that a write is held up by the engine before it is answered.
 */
const LONGEST_REGISTRATION_WAIT_MS = 1000;

/**
 * Reads answer directly. Writes return a description with the action, the paths to approve and a
 * `change` function, and nothing is stored before `change` runs. Checks of the request body
 * therefore belong in front of the returned description.
 */
export function createMcpServerRoutes({
  config,
  workspaceOf,
  resolveWorkspace,
}: WorkspaceNeeds): RouteHandlers {
  // Reads the entries anew on each call and masks them. Handlers should answer with this and not
  // with `listMcp`, whose items still hold the secrets.
  const listMcpForClient = async () => ({ items: redactMcpItems(await listMcp(config)) });

  /**
   * A failure is ignored: the engine gets the stored entry at its next reload. The window follows the
   * states, so it needn't wait until a slow server is connected.
   */
  const register = (workspace: WorkspaceInfo, name: string) => {
    const options = { onlyNames: [name], throwOnFailure: false };
    const registered = syncRuntimeMcpToOpencodeEngine(config, workspace, options);
    // The `catch` sits on the sync itself and not on the race, so a failure that comes after the
    // wait has ended is handled as well. Nothing here cancels the sync when time runs out; it goes
    // on in the background.
    return firstOf(
      registered.catch(() => {}),
      { ms: LONGEST_REGISTRATION_WAIT_MS },
    );
  };

  /** `change` returns what became of the entry, or undefined when it is as it was. */
  const entryWrite = (
    { workspace }: { workspace: WorkspaceInfo },
    name: string,
    { action, asks, did }: { action: string; asks: string; did: string },
    change: () => Promise<ReloadTrigger["action"] | undefined>,
  ): WorkspaceWrite => {
    const record = ombrelayConfigPath(workspace.path);
    return {
      action,
      approval: { summary: `${asks} MCP ${name}`, paths: [record] },
      async change() {
        // This comes first, so when it throws, no registration, audit entry or reload follows.
        // `done` passes the list as a function, so it can be read after the change.
        const changed = await change();
        const done = {
          audit: { target: record, summary: `${did} MCP ${name}` },
          answer: listMcpForClient,
        };
        // Nothing changed, as when an absent server is removed. The write is still audited and
        // answered, but an empty `reload` keeps the engine from reloading for nothing.
        if (!changed) return { ...done, reload: [] };
        const trigger: ReloadTrigger = { type: "mcp", name, action: changed };
        // The entry has to be stored by now, because the sync gets just its name. After a removal
        // there is no entry left to hand over.
        if (changed !== "removed") await register(workspace, name);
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
      // The workspace itself isn't used. Awaiting it lets a failed lookup end the request before
      // the servers are read.
      await workspaceOf(context);
      const { name } = context.params;
      // This uses the unmasked list, since the check may need the entry's real environment, for
      // example its own package index. Only `failure` goes into the response.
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
      // Values that aren't usable names drop out, so `{ skills: [" ", 5], mcps: "notes" }` counts
      // as 0 + 0 and is refused. One of the two lists is enough.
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
        // Read inside `change`, so masks are filled from the entry as it is at the moment of
        // writing and not as it was when the request came in. For a new name `stored` is
        // undefined, and an entry that still has masks is then refused.
        const stored = runtimeMcpMap(await readRuntimeOpencodeConfig(config))[name];
        const { action } = await addMcp(config, name, withStoredSecrets(entry, stored));
        return action;
      });
    }),

    "DELETE /workspace/:id/mcp/:name": workspaceWrite(resolveWorkspace, async (write) => {
      const { name = "" } = write.params;
      const verb = { action: "mcp.remove", asks: "Remove", did: "Removed" };
      // A removal that finds nothing gives undefined, which `entryWrite` turns into an audited
      // write without a reload.
      return entryWrite(write, name, verb, async () =>
        (await removeMcp(config, name)) ? "removed" : undefined,
      );
    }),

    "POST /workspace/:id/mcp/:name/enabled": workspaceWrite(resolveWorkspace, async (write) => {
      const { name = "" } = write.params;
      const { enabled } = await write.readBody();
      // A strict type check, since the text "false" would otherwise count as true and switch the
      // server on.
      if (typeof enabled !== "boolean") throw invalidPayload("enabled must be a boolean");
      const verb = enabled
        ? { action: "mcp.enable", asks: "Enable", did: "Enabled" }
        : { action: "mcp.disable", asks: "Disable", did: "Disabled" };
      return entryWrite(write, name, verb, async () => {
        // Only entries in the app's own record can be switched. A server that comes from another
        // config layer ends here as not found, and because this throws inside `change`, neither an
        // audit entry nor a reload is left.
        if (!(await setMcpEnabled(config, name, enabled))) {
          const message = `MCP ${name} not found in workspace config`;
          throw new ApiError(404, "mcp_not_found", message);
        }
        return "updated";
      });
    }),

    "DELETE /workspace/:id/mcp/:name/auth": workspaceWrite(
      resolveWorkspace,
      async ({ workspace, params }) => {
        // A logout doesn't go through `entryWrite`: it touches the sign-in file and not the
        // server's entry, so there is nothing to register and no list to answer with. The entry
        // isn't looked up here either, so the name is trimmed and validated directly.
        const name = (params["name"] ?? "").trim();
        validateMcpName(name);
        const { mcpAuthFile } = serverRoots({ configPath: config.configPath }).files;
        return {
          action: "mcp.auth.remove",
          approval: { summary: `Logout MCP ${name}`, paths: [mcpAuthFile] },
          async change() {
            // A failure of the engine is passed on here, unlike in `register`: a logout that
            // didn't happen mustn't be audited or answered with ok.
            await signOutOfMcpServer(config, workspace, name);
            // The stored entry stays as it is, but "updated" makes the engine reload without the
            // old sign-in. `as const` keeps the literal types that a reload trigger needs.
            const trigger = { type: "mcp", name, action: "updated" } as const;
            return {
              audit: { target: mcpAuthFile, summary: `Logged out MCP ${name}` },
              reload: [{ reason: "mcp", trigger }],
              answer: () => ({ ok: true }),
            };
          },
        };
      },
    ),
  };
}
