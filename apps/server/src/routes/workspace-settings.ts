// A workspace's settings together with the engine's record, which is the same for all of them.
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { readLastAudit } from "../core/changes/audit-log.ts";
import { buildConfigTrigger } from "../core/changes/reload-events.ts";
import { workspaceWrite } from "../core/changes/write-steps.ts";
import type { ServerConfig } from "../core/config/server-config.ts";
import { invalidPayload, jsonResponse } from "../core/http/errors.ts";
import {
  mergeRuntimeProviderUpdate,
  normalizeRuntimeConfig,
  type RuntimeOpencodeConfig,
  readRuntimeOpencodeConfig,
  writeRuntimeOpencodeConfig,
} from "../core/state/engine-record.ts";
import {
  splitOmbrelayConfig,
  writeOmbrelayAppConfig,
  writeOmbrelayWorkspaceConfig,
} from "../core/state/settings-documents.ts";
import { ombrelayConfigPath } from "../core/workspaces/chat-folders.ts";
import { readOmbrelayConfigForWorkspace } from "../core/workspaces/settings.ts";
import { redactConfigSecrets, withStoredSecrets } from "../engine/configuration/secret-masking.ts";
import type { WorkspaceNeeds } from "./needs.ts";
import { parseRuntimeProviderPatch } from "./providers.ts";
import type { RouteHandlers } from "./table.ts";

export const createWorkspaceSettingsRoutes = ({
  config,
  workspaceOf,
  resolveWorkspace,
}: WorkspaceNeeds): RouteHandlers => ({
  "GET /workspace/:id/config": async (context) => {
    const workspace = await workspaceOf(context);
    // The engine's record goes out with its secrets redacted, and is the same whichever workspace
    // is asked for. `updatedAt` is null as long as the workspace has no audit entry.
    return jsonResponse({
      opencode: redactConfigSecrets(await readRuntimeOpencodeConfig(config)),
      ombrelay: await readOmbrelayConfigForWorkspace(config, workspace),
      updatedAt: (await readLastAudit(workspace))?.timestamp ?? null,
    });
  },

  "PATCH /workspace/:id/config": workspaceWrite(
    resolveWorkspace,
    async ({ workspace, readBody }) => {
      const { opencode, ombrelay } = await readBody();
      // Null and an empty string count as missing, but an empty object doesn't: `{ opencode: {} }`
      // passes and is logged, though it changes nothing.
      if (!opencode && !ombrelay) {
        throw invalidPayload("opencode or ombrelay updates required");
      }
      const patch = fieldsOf(opencode);
      // Called for its refusal alone, and the result is dropped. It has to run here, before the
      // approval is asked for, so that the member isn't asked about a patch that can't go through.
      if ("provider" in patch) parseRuntimeProviderPatch(patch["provider"]);
      // Names the change in the approval, the audit log and the reload event, even when the patch
      // concerns the engine's record.
      const record = ombrelayConfigPath(workspace.path);
      return {
        action: "config.patch",
        approval: { summary: "Patch workspace config", paths: [record] },
        async change() {
          // Comes first, so if the engine's record can't be written, neither settings document has
          // been touched.
          const isChanged = await patchRuntimeConfig(config, patch);
          // The app's half is shared by all workspaces, the other belongs to this one. An empty
          // half is not written, so a patch of `opencode` alone leaves both documents as they are.
          const { app, workspace: folder } = splitOmbrelayConfig(fieldsOf(ombrelay));
          if (Object.keys(app).length > 0) {
            await writeOmbrelayAppConfig(config, (current) => ({ ...current, ...app }));
          }
          if (Object.keys(folder).length > 0) {
            await writeOmbrelayWorkspaceConfig(config, workspace.id, (current) => ({
              ...current,
              ...folder,
            }));
          }
          // Only a change of the engine's record asks for a reload. A patch of `ombrelay` alone is
          // logged without one.
          return {
            audit: { target: record, summary: "Patched workspace config" },
            reload: isChanged ? [{ reason: "config", trigger: buildConfigTrigger(record) }] : [],
            answer: () => ({ updatedAt: Date.now() }),
          };
        },
      };
    },
  ),
});

/**
 * Replaces each key whole, except `provider` and `permission`, which are merged. Returns whether
 * anything changed.
 */
async function patchRuntimeConfig(
  config: ServerConfig,
  { provider, permission, ...whole }: Record<string, unknown>,
): Promise<boolean> {
  // An empty provider counts as not named, so `{ provider: {} }` alone returns false without a
  // write.
  const namesProvider = Object.keys(fieldsOf(provider)).length > 0;
  const { external_directory } = fieldsOf(permission);
  // Null does count as named, which is how the folders are taken away. Other permissions in the
  // patch are dropped here, so this route can't change them.
  const namesFolders = external_directory !== undefined;
  if (!namesProvider && !namesFolders && Object.keys(whole).length === 0) return false;

  // A function of the current record, so that the merge starts from what is stored at the time of
  // the write.
  const patched = (current: RuntimeOpencodeConfig) => {
    // The client has seen redacted secrets only, so the stored ones are needed to complete what it
    // sends back. `provider` is split off again because spreading it with the rest would replace
    // the stored providers instead of merging them.
    const { provider: providerPatch, ...replaced } = withStoredSecrets(
      { ...whole, provider },
      current,
    );
    // Later spreads win. With `mcp: { notes }` stored, a patch of `mcp: { mail }` leaves only
    // `mail`, while the stored `permission` keeps its other keys when the folders change.
    return normalizeRuntimeConfig({
      ...current,
      ...replaced,
      ...(namesProvider && {
        provider: mergeRuntimeProviderUpdate(current.provider, providerPatch),
      }),
      ...(namesFolders && { permission: { ...current.permission, external_directory } }),
    });
  };
  return (await writeRuntimeOpencodeConfig(config, patched)).changed;
}
