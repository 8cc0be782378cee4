// Lists every configured MCP server with its source. The engine gets only those in its record;
// those in the member's own configuration are listed so that the member can see that they aren't
// used.
import { isRecord } from "@ombrelay/foundation/values/plain-object";
import { engineToolName } from "@ombrelay/types/mcp-tool-names";
import type { ServerConfig } from "../../core/config/server-config.ts";
import {
  type RuntimeOpencodeConfig,
  readRuntimeOpencodeConfig,
  runtimeMcpMap,
} from "../../core/state/engine-record.ts";
import {
  type EngineConfig,
  mcpEntriesOf,
  readEngineConfig,
  readMemberConfig,
  resolveGlobalOpenCodeConfigPath,
} from "./member-config.ts";
import { type McpToolDeny, toolDeniesIn } from "./tool-denies.ts";
import { deniedToolIds, hasInvalidToolPolicyConfig } from "./tool-policy.ts";

type Configured = {
  name: string;
  /** As it is stored: entries of the record may have any shape. */
  config: unknown;
  source: "config.global" | "config.remote";
};

/** A server that both sources name is listed twice. */
const allConfigured = (globalConfig: EngineConfig, record: RuntimeOpencodeConfig): Configured[] => {
  const from = (source: Configured["source"], entries: [string, unknown][]) =>
    entries.map(([name, config]) => ({ name, config, source }));
  return [
    ...from("config.global", mcpEntriesOf(globalConfig)),
    ...from("config.remote", Object.entries(runtimeMcpMap(record))),
  ];
};

export type McpListItem = Configured & {
  /** Set when rules of the member's configuration deny the server's tools, together with those rules. */
  disabledByTools?: true;
  toolDenies?: McpToolDeny[];
};

export async function listMcp(config: ServerConfig): Promise<McpListItem[]> {
  const record = await readRuntimeOpencodeConfig(config);
  const globalConfig = await readMemberConfig();
  return allConfigured(globalConfig, record).map((item) => {
    const toolDenies = toolDeniesIn(globalConfig, item.name);
    return toolDenies.length > 0 ? { ...item, disabledByTools: true, toolDenies } : item;
  });
}

const MAX_CONFIG_BYTES = 1024 * 1024;

type LayerStatus = "missing" | "invalid" | "unreadable" | "available";

type InspectionOptions = {
  /** Asks which of the tools the rules deny to the agent. */
  toolPolicy: { agentName: string; mcpName: string; toolIds: readonly string[] };
  signal?: AbortSignal;
};

/**
 * The listing for diagnostics: it starts no engine and doesn't throw for an unreadable file. It
 * doesn't say which of two entries an engine uses, since that depends on the order in which it
 * loads them.
 */
export async function inspectMcpLayersFromRuntimeSnapshot(
  record: RuntimeOpencodeConfig,
  { toolPolicy: { agentName, mcpName, toolIds }, signal }: InspectionOptions,
) {
  const { data: globalConfig, status } = await inspectMemberConfig(signal);
  const isKnown = status === "available" || status === "missing";
  const inspectedToolIds = [...new Set(toolIds)];
  const denied = isKnown ? deniedToolIds(globalConfig, agentName, inspectedToolIds) : [];

  const items = allConfigured(globalConfig, record).map((item) => {
    const isDisabled =
      item.name === mcpName ? denied.length > 0 : deniesServer(globalConfig, item.name);
    return { ...item, ...(isDisabled && { disabledByTools: true as const }) };
  });
  const collisions = [...Map.groupBy(items, ({ name }) => name)]
    .filter(([, named]) => named.length > 1)
    .map(([name, named]) => ({ name, sources: named.map(({ source }) => source) }));
  return {
    items,
    collisions,
    // A project's own configuration is never read.
    layerStatus: { project: "missing" as const, global: status },
    toolPolicy: {
      scope: "passive-static-subset" as const,
      status: isKnown ? ("available" as const) : ("unavailable" as const),
      inspectedToolIds,
      deniedToolIds: denied,
    },
  };
}

async function inspectMemberConfig(
  signal?: AbortSignal,
): Promise<{ data: EngineConfig; status: LayerStatus }> {
  try {
    const bounds = { maxBytes: MAX_CONFIG_BYTES, signal };
    const layer = await readEngineConfig(resolveGlobalOpenCodeConfigPath(), bounds);
    const { mcp = {} } = layer.data;
    const isSound = isRecord(mcp) && Object.values(mcp).every(isRecord);
    if (isSound && !hasInvalidToolPolicyConfig(layer.data)) return layer;
    return { ...layer, status: "invalid" };
  } catch {
    signal?.throwIfAborted();
    return { data: {}, status: "unreadable" };
  }
}

/** Probes with a made-up tool name, which only a rule about all of the server's tools can deny. */
const deniesServer = (config: EngineConfig, name: string) =>
  deniedToolIds(config, undefined, [`${engineToolName(name)}___ombrelay_mcp_probe__`]).length > 0;
