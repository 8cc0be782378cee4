// What is known of the MCP servers without connecting to any: their entries, and how the engine took
// those that the app registered with it.
import { fieldsOf, isRecord } from "@ombrelay/foundation/values/plain-object";
import { OMBRELAY_CLOUD_MCP_NAME } from "@ombrelay/types/mcp-tool-names";
import { inspectMcpLayersFromRuntimeSnapshot } from "../../agent/connectors/layers.ts";
import { REQUIRED_CLOUD_AGENT_TOOL_IDS } from "../../agent/connectors/tool-denies.ts";
import { type RuntimeOpencodeConfig, runtimeMcpMap } from "../../core/state/engine-record.ts";
import { APP_AGENT } from "./engine-snapshot.ts";
import { CLOUD_MCP_TERMINAL_PATH } from "./probe/guards.ts";
import {
  MAX_MCP_ROWS,
  type McpRow,
  type Registration,
  type RegistrationFailure,
} from "./report-schema.ts";
import { safeText } from "./safe-text.ts";

/**
 * Supplies an inventory of entries and derives two results from it: the rows of the report and a
 * summary of registrations. The caller attaches the registrations in between. Rows classify an
 * entry but leave out its address and header values. The rail is recognised by name and source
 * together, so an entry of the same name from elsewhere is not mistaken for the managed one. A
 * recorded failure counts as old after more than a minute.
 */
const STALE_AFTER_MS = 60_000;

export type McpItem = {
  name: string;
  config: unknown;
  source: McpRow["source"];
  disabledByTools?: boolean;
  /** Only the entries of the engine's record, which the app manages, have one. */
  registration?: Registration;
};

type Inventory = {
  items: McpItem[];
  collisions: { name: string; sources: string[] }[];
  layerStatus: { project: string; global: string };
  toolPolicy: { scope: string; status: "available" | "unavailable"; deniedToolIds: string[] };
};

/**
 * Serves both when the files are not consulted and when reading them failed. The policy is marked
 * unavailable so that its empty list of denials is not taken for permission.
 */
export const runtimeOnlyMcpInventory = (record: RuntimeOpencodeConfig): Inventory => ({
  items: Object.entries(runtimeMcpMap(record)).map(([name, config]) => ({
    name,
    config,
    source: "config.remote",
  })),
  collisions: [],
  layerStatus: { project: "unreadable", global: "unreadable" },
  toolPolicy: { scope: "passive-static-subset", status: "unavailable", deniedToolIds: [] },
});

/** The record's entries and those of the member's own configuration file. */
export function inspectMcpInventory(
  record: RuntimeOpencodeConfig,
  signal?: AbortSignal,
): Promise<Inventory> {
  const toolPolicy = {
    agentName: APP_AGENT,
    mcpName: OMBRELAY_CLOUD_MCP_NAME,
    toolIds: REQUIRED_CLOUD_AGENT_TOOL_IDS,
  };
  // A failure costs only the file's entries, as the record is already in hand. An abort is
  // rethrown, or a cancelled run would carry on with the reduced inventory.
  return inspectMcpLayersFromRuntimeSnapshot(record, { signal, toolPolicy }).catch(() => {
    signal?.throwIfAborted();
    return runtimeOnlyMcpInventory(record);
  });
}

export const isManagedRail = ({ name, source }: McpItem): boolean =>
  name === OMBRELAY_CLOUD_MCP_NAME && source === "config.remote";

export const mcpLabel = (name: string): string => safeText(name, 160, "unnamed-mcp");

/**
 * Only an explicit false disables an entry; one without the field counts as enabled.
 */
const isEnabled = ({ config }: McpItem) => fieldsOf(config).enabled !== false;

/** The report's rows. The rail's is always among them, however many there are. */
export function mcpRowsOf(items: McpItem[]): McpRow[] {
  // The slice is a copy, so replacing its last row leaves the caller's list alone.
  const shown = items.slice(0, MAX_MCP_ROWS);
  const rail = items.find(isManagedRail);
  // Reached only when the rail lies beyond the cut, which means the list is full. The rail then
  // takes the last place, and the total stays at the maximum.
  if (rail && !shown.includes(rail)) shown[MAX_MCP_ROWS - 1] = rail;
  return shown.map(mcpEvidence);
}

function mcpEvidence(item: McpItem): McpRow {
  const { type, headers, oauth } = fieldsOf(item.config);
  return {
    name: mcpLabel(item.name),
    source: item.source,
    type: type === "local" || type === "remote" ? type : "unknown",
    enabled: isEnabled(item),
    disabledByTools: item.disabledByTools === true,
    origin: null,
    path: cloudTerminalPathEvidence(item),
    hasHeaders: Object.keys(fieldsOf(headers)).length > 0,
    oauthMode: mcpOauthMode(type, oauth),
    syncStatus: item.registration?.status ?? "not-applicable",
    liveEngineStatus: "unavailable",
  };
}

/** Says only that the rail's address ends as it must, never what comes before that. */
function cloudTerminalPathEvidence({ name, source, config }: McpItem): McpRow["path"] {
  if (name !== OMBRELAY_CLOUD_MCP_NAME || !["config.remote", "engine.config"].includes(source))
    return null;
  const address = fieldsOf(config).url;
  const url = typeof address === "string" ? URL.parse(address) : null;
  // An address with credentials, a query or a fragment gives the same null as one that cannot be
  // parsed, even if its path ends correctly.
  if (!url || url.username || url.password || url.search || url.hash) return null;
  // Returns the constant and not the path, which could hold more in front of it.
  return url.pathname.endsWith(CLOUD_MCP_TERMINAL_PATH) ? CLOUD_MCP_TERMINAL_PATH : null;
}

function mcpOauthMode(type: unknown, oauth: unknown): McpRow["oauthMode"] {
  if (type === "local") return "none";
  if (type !== "remote") return "unknown";
  if (oauth === false) return "disabled";
  // A remote entry without an oauth field, or with true, is auto; only an object counts as
  // configured.
  return isRecord(oauth) ? "configured" : "auto";
}

export function summarizeRegistrations(items: McpItem[], engineReachableNow: boolean) {
  const managed = items.filter(({ registration }) => registration);
  const enabled = managed.filter(isEnabled);
  const disabled = managed.filter((item) => !isEnabled(item));
  const count = (among: McpItem[], status: Registration["status"]) =>
    among.filter(({ registration }) => registration?.status === status).length;
  // An entry fails when its state differs from the one wanted for its group: a disabled server
  // that is still connected is listed, as is an enabled one that needs sign-in. One that was never
  // recorded is not a failure and is counted separately.
  const failuresOf = (among: McpItem[], wanted: Registration["status"]) =>
    among.flatMap(({ name, registration }): RegistrationFailure[] =>
      !registration || [wanted, "not-recorded"].includes(registration.status)
        ? []
        : [{ name: mcpLabel(name), ...registration, engineReachableNow }],
    );

  const failures = [...failuresOf(enabled, "connected"), ...failuresOf(disabled, "disabled")];
  // A failure without an age counts as fresh. Ages of 61,000 and 59,000 ms together are not stale,
  // since every one must be old.
  const areAllOld = failures.every(({ recordAgeMs }) => (recordAgeMs ?? 0) > STALE_AFTER_MS);
  // The length test matters because the age test is also true for an empty list. The counts
  // overlap: an enabled entry with needs-auth is in both failedCount and needsAuthCount, so they
  // do not add up to the total.
  return {
    failures,
    areFailuresStale: failures.length > 0 && engineReachableNow && areAllOld,
    engineReachableNow,
    counts: {
      managedMcpCount: managed.length,
      enabledManagedMcpCount: enabled.length,
      disabledManagedMcpCount: disabled.length,
      connectedCount: count(enabled, "connected"),
      disabledCount: count(managed, "disabled"),
      failedCount: failures.length,
      needsAuthCount: count(managed, "needs-auth"),
      needsClientRegistrationCount: count(managed, "needs-client-registration"),
      notRecordedCount: count(enabled, "not-recorded"),
    },
  };
}
