// The stored settings that an import changes: the engine's MCP servers and the project's own record.

import { isDeepStrictEqual } from "node:util";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { shownName } from "@ombrelay/types/shown-text";
import { whatServerRuns } from "../../agent/cloud-plugins/mcp-servers.ts";
import { addMcp } from "../../agent/connectors/entries.ts";
import { buildConfigTrigger } from "../../core/changes/reload-events.ts";
import type { ServerConfig } from "../../core/config/server-config.ts";
import type { WorkspaceInfo } from "../../core/config/workspace-info.ts";
import { readRuntimeOpencodeConfig, runtimeMcpMap } from "../../core/state/engine-record.ts";
import {
  hasOmbrelayWorkspaceConfig,
  readOmbrelayWorkspaceConfig,
  type SettingsDocument,
  writeOmbrelayWorkspaceConfig,
} from "../../core/state/settings-documents.ts";
import { ombrelayConfigPath } from "../../core/workspaces/chat-folders.ts";
import { ombrelayRuntimeConfigFilePath } from "../../engine/configuration/file.ts";
import { redactMcpConfig, withStoredSecrets } from "../../engine/configuration/secret-masking.ts";
import type { Section } from "./payload.ts";
import { MISSING, type PlannedChange, type TargetState } from "./planned-change.ts";

type Servers = Record<string, Record<string, unknown>>;

/** Adds the servers, replacing those of the same name. None is removed. */
export async function planMcpServers(
  config: ServerConfig,
  { content, replaces }: Section<Servers>,
): Promise<PlannedChange> {
  const path = ombrelayRuntimeConfigFilePath(config);
  const stored = runtimeMcpMap(await readRuntimeOpencodeConfig(config));
  const servers = withoutMasks(content, stored);
  const stateOf = (value: object): TargetState =>
    Object.keys(value).length > 0 ? { type: "json", value } : MISSING;
  // Each is started or called right after the import, so the member sees what runs.
  const changed = Object.entries(servers)
    .filter(([name, server]) => !isDeepStrictEqual(server, stored[name]))
    .map(([name]) => `${shownName(name)} (${whatServerRuns(content[name])})`);
  return {
    kind: "opencode",
    label: ["OpenCode config", ...changed].join("; "),
    absolutePath: path,
    before: stateOf(stored),
    after: stateOf({ ...stored, ...servers }),
    replaces,
    reload: { reason: "config", trigger: buildConfigTrigger(path) },
    async make() {
      for (const [name, entry] of Object.entries(servers)) await addMcp(config, name, entry);
    },
  };
}

/**
 * A document may hold servers as the app listed them, with their secrets masked. A mask keeps the
 * stored secret, but never hands it to another address or program. Throws 400 for any other mask.
 */
function withoutMasks(servers: Servers, stored: Record<string, unknown>): Servers {
  const sameServers = Object.entries(stored).filter(([name, entry]) => {
    const shown = fieldsOf(redactMcpConfig(entry).config);
    return ["url", "command"].every((key) => isDeepStrictEqual(servers[name]?.[key], shown[key]));
  });
  return withStoredSecrets(servers, Object.fromEntries(sameServers)) as Servers;
}

export async function planFolderRecord(
  config: ServerConfig,
  { id, path }: WorkspaceInfo,
  { content: record, replaces }: Section<SettingsDocument>,
): Promise<PlannedChange> {
  const next = (stored: SettingsDocument) => (replaces ? record : { ...stored, ...record });
  const isStored = await hasOmbrelayWorkspaceConfig(config, id);
  const stored = await readOmbrelayWorkspaceConfig(config, id);
  return {
    kind: "ombrelay",
    label: "Ombrelay config",
    absolutePath: ombrelayConfigPath(path),
    before: isStored ? { type: "json", value: stored } : MISSING,
    after: { type: "json", value: next(stored) },
    replaces,
    make: () => writeOmbrelayWorkspaceConfig(config, id, next),
  };
}
