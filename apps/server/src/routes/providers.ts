// The models of the engine's one provider, which the window writes once it knows the organisation's.
import { readFile } from "node:fs/promises";
import { parseJsonObject } from "@ombrelay/foundation/files/json-object";
import { isRecord } from "@ombrelay/foundation/values/plain-object";
import { ensureWritable } from "../core/changes/write-steps.ts";
import type { ServerConfig } from "../core/config/server-config.ts";
import type { WorkspaceInfo } from "../core/config/workspace-info.ts";
import { readJsonObjectBody } from "../core/http/bodies.ts";
import { ApiError, invalidPayload, jsonResponse } from "../core/http/errors.ts";
import {
  mergeRuntimeProviderUpdate,
  readRuntimeOpencodeConfig,
  runtimeProviderMap,
  writeRuntimeOpencodeConfig,
} from "../core/state/engine-record.ts";
import { BRIVANE_PROVIDER_ID, changesBrivaneIdentity } from "../core/state/model-provider.ts";
import { findManagedEngineWorkspace } from "../core/workspaces/registry.ts";
import {
  ombrelayRuntimeConfigFilePath,
  writeOmbrelayRuntimeConfigFile,
} from "../engine/configuration/file.ts";
import { withStoredSecrets } from "../engine/configuration/secret-masking.ts";
import type { RouteHandlers } from "./table.ts";

type Needs = {
  config: ServerConfig;
  /**
   * Reloads the engine's configuration for every folder it has open. Resolves to whether that was
   * done at once. Otherwise, as after a failure, each project is reloaded before its next work.
   */
  reloadEngine(workspace: WorkspaceInfo): Promise<boolean>;
};

export const createProviderRoutes = ({ config, reloadEngine }: Needs): RouteHandlers => ({
  // Requires the host token, so nothing is masked.
  "GET /runtime-config/providers": async () =>
    jsonResponse({ provider: runtimeProviderMap(await readRuntimeOpencodeConfig(config)) }),

  "PATCH /runtime-config/providers": async ({ request }) => {
    ensureWritable(config);
    const { workspaces } = config;
    const workspace = findManagedEngineWorkspace(workspaces) ?? workspaces[0];
    if (!workspace) {
      const message = "At least one workspace is required for engine runtime config";
      throw new ApiError(400, "workspace_missing", message);
    }
    const { provider } = await readJsonObjectBody(request);
    const patch = parseRuntimeProviderPatch(provider);
    const record = await writeRuntimeOpencodeConfig(config, (current) => ({
      ...current,
      provider: mergeRuntimeProviderUpdate(
        current.provider,
        withStoredSecrets(patch, current.provider),
      ),
    }));
    const before = await readFileWithoutMcp(config);
    const file = await writeOmbrelayRuntimeConfigFile(config);
    const isFileNew = file.changed && (await readFileWithoutMcp(config)) !== before;
    const isReloaded = (record.changed || isFileNew) && (await reloadEngine(workspace));
    return jsonResponse({
      ok: true,
      changed: record.changed,
      provider: runtimeProviderMap(record.config),
      runtimeConfigPath: file.path,
      reload: isReloaded ? "reloaded" : "skipped",
    });
  },
});

/** Only the app's own provider may be written, and never where its calls go or who pays for them. */
export function parseRuntimeProviderPatch(patch: unknown): Record<string, unknown> {
  if (!isRecord(patch)) throw invalidPayload("provider must be an object");
  for (const [id, entry] of Object.entries(patch)) {
    const isOwn = id === BRIVANE_PROVIDER_ID;
    if (!isOwn) throw invalidPayload("only the brivane provider can be written");
    if (!isRecord(entry)) throw invalidPayload("the provider entry must be an object");
    if (!changesBrivaneIdentity(entry)) continue;
    const message = "the brivane provider's package, endpoint and credential are the app's own";
    throw invalidPayload(message);
  }
  return patch;
}

/**
 * The write of the file may also carry a rail token that was renewed a moment ago, as at every launch.
 * The engine gets MCP entries without a reload, and a reload would cut off the chats at work.
 */
async function readFileWithoutMcp(config: ServerConfig): Promise<string> {
  const text = await readFile(ombrelayRuntimeConfigFilePath(config), "utf8").catch(() => "");
  return JSON.stringify({ ...parseJsonObject(text), mcp: undefined });
}
