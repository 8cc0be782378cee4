// Asks the engine whether it has the rail, its tools and the app's plugins. Every turn waits for the
// answer, so reads that will be needed begin side by side. None of them rejects.
import { sanitizeDiagnosticText } from "../../../agent/connectors/diagnostic-text.ts";
import type { RailEntry } from "../../../agent/connectors/rail-address.ts";
import type { EngineClient } from "../../../core/engine-client/client.ts";
import { OMBRELAY_CLOUD_MCP_NAME } from "../../../core/state/rail-origin.ts";
import {
  type CloudMcpEngineVersion,
  readEngine,
  readMcpStatus,
  readOpencodeVersion,
} from "./engine-reads.ts";
import { type CloudMcpFailure, failure } from "./failure.ts";
import { TOOL_FAILURES } from "./failure-rows.ts";
import { type CloudMcpDirectTools, directToolsNotChecked, readDirectCloudTools } from "./probe.ts";
import {
  type CloudMcpProviderProjection,
  type ProviderModel,
  projectionNotChecked,
  readProviderProjection,
} from "./projection.ts";
import { type EngineMcpStatus, statusFailure } from "./status-failures.ts";
import {
  OMBRELAY_CLOUD_PLUGIN_CANARIES as CANARIES,
  OMBRELAY_CLOUD_EXPECTED_TOOLS as EXPECTED,
  type PresentMissingSplit,
  splitPresentMissing,
  unknownSplit,
} from "./tools.ts";

/**
 * Caps the server list in the report; serverCount still gives the full number.
 */
const MAX_SERVERS_SHOWN = 50;
const IDS_LACK_MCP_TOOLS =
  "This OpenCode engine's /experimental/tool/ids endpoint does not enumerate MCP tools; direct MCP tools/list is authoritative for Cloud readiness.";

export type CloudMcpInspection = {
  engine: { status: string; error?: unknown };
  /**
   * Stays unchecked when the status read fails. Once it succeeds, the servers are described even
   * if the rail is not among them.
   */
  engineInspection: { checked: false } | ReturnType<typeof engineInspectionFromStatuses>;
  tools: PresentMissingSplit;
  directTools: CloudMcpDirectTools;
  providerProjection: CloudMcpProviderProjection;
  pluginCanaries: PresentMissingSplit;
  experimentalToolIds: PresentMissingSplit & {
    checked: boolean;
    /**
     * Null means that the id list was not read, false that it was read and lacks at least one
     * expected tool.
     */
    includesMcpTools: boolean | null;
    limitation?: string;
    error?: unknown;
  };
  opencodeVersion: CloudMcpEngineVersion;
  failures: CloudMcpFailure[];
};

/**
 * The record from which an inspection starts, with later findings spread over it. Unasked parts
 * keep these values, so tools and pluginCanaries name everything as missing without that being a
 * finding. The empty failures are no verdict either: engine.status "not_checked" tells this record
 * from a healthy one.
 */
export const nothingInspected = (providerModel?: ProviderModel): CloudMcpInspection => ({
  engine: { status: "not_checked" },
  engineInspection: { checked: false },
  tools: splitPresentMissing([], EXPECTED),
  directTools: directToolsNotChecked(),
  providerProjection: projectionNotChecked(providerModel),
  pluginCanaries: splitPresentMissing([], CANARIES),
  experimentalToolIds: { checked: false, ...unknownSplit(EXPECTED), includesMcpTools: null },
  opencodeVersion: { actualVersion: null, probe: "not_checked" },
  failures: [],
});

type Asked = {
  engine: EngineClient;
  entry: RailEntry;
  providerModel?: ProviderModel;
  /** Whether to ask the rail itself too. */
  probe?: boolean;
  /** Leaves out the engine's version, by which nothing is judged. */
  isForTurn?: boolean;
  /** The maker's harness loads no plugins, so none are missing there. */
  isHarness?: boolean;
  /** Called with the rail's status when the engine lists it. */
  onLiveStatus(status: string): void;
};

/** Never throws: the engine's failures are in the record. */
export async function inspectOmbrelayCloud(asked: Asked): Promise<CloudMcpInspection> {
  // For a turn the version is a plain placeholder, which Promise.all passes through, so the turn
  // waits for the status read alone.
  const [opencodeVersion, statuses] = await Promise.all([
    asked.isForTurn ? nothingInspected().opencodeVersion : readOpencodeVersion(asked.engine),
    readMcpStatus(asked.engine),
  ]);
  const begun = { ...nothingInspected(asked.providerModel), opencodeVersion };
  // Without statuses nothing can be said about the rail, so the tool reads are not begun.
  if (statuses.failure) {
    const { code, details } = statuses.failure;
    // A 503 from /mcp gives the unreachable code and so "unreachable". A 404 gives a code for
    // failed registration, and the status is "unknown" because the engine did respond.
    const status = code === "opencode_engine_unreachable" ? "unreachable" : "unknown";
    return { ...begun, engine: { status, error: details }, failures: [statuses.failure] };
  }
  const rail = statuses.data.get(OMBRELAY_CLOUD_MCP_NAME);
  // Comes before the check for "connected", so the caller also hears of a status such as
  // "disabled" or "failed". It hears nothing when the rail is not listed.
  if (rail) asked.onLiveStatus(rail.status);
  const listed = {
    ...begun,
    engine: rail ? engineStatusFromMcpStatus(rail) : { status: "missing" },
    engineInspection: engineInspectionFromStatuses(statuses.data),
  };
  // Also taken when the rail is absent, as undefined is not "connected"; statusFailure then gets
  // undefined and yields the failure for a missing rail.
  if (rail?.status !== "connected") return { ...listed, failures: [statusFailure(rail)] };
  // What inspectTools returns wins over the defaults, and fields it leaves out keep them.
  return { ...listed, ...(await inspectTools(asked)) };
}

async function inspectTools(asked: Asked): Promise<Partial<CloudMcpInspection>> {
  const { engine, entry, providerModel, probe, isHarness } = asked;
  // Begun before the id read so that the two overlap, and awaited further down. If the id read
  // fails, nobody awaits this promise, so readProviderProjection must not reject.
  const projecting = providerModel
    ? readProviderProjection(engine, providerModel)
    : projectionNotChecked();
  const read = await readEngine("tool_registration", "/experimental/tool/ids", engine.tool.ids);
  // A response that is not an array counts as an empty list, which makes the plugins missing
  // rather than the read failed.
  const ids = !read.failure && Array.isArray(read.data) ? read.data : [];
  const railIds = { checked: true, ...splitPresentMissing(ids, EXPECTED) };
  if (read.failure) {
    // The list is empty here, so every expected tool shows as missing; the null keeps that from
    // being read as a finding.
    const experimentalToolIds = { ...railIds, includesMcpTools: null, error: read.failure.details };
    return { experimentalToolIds, failures: [read.failure] };
  }

  // One absent tool is enough for false. That adds the limitation but no failure, since many rails
  // work on engines that list no MCP tools.
  const includesMcpTools = railIds.missing.length === 0;
  const pluginCanaries = splitPresentMissing(ids, CANARIES);
  const { missing } = pluginCanaries;
  const directTools = probe ? await readDirectCloudTools(entry) : directToolsNotChecked();
  const providerProjection = await projecting;
  // The order is a ranking, as the phase comes from the first entry: the rail's own response, then
  // the model, then the plugins. With both the model and a plugin at fault, the phase is that of
  // the model.
  const failures = [
    // The engine connects on another network stack, so only a response counts against the rail.
    directTools.checked ? directTools.failure : undefined,
    providerProjection.failure,
    missing.length > 0 && !isHarness
      ? failure(TOOL_FAILURES.pluginMissing, { missing })
      : undefined,
  ];
  return {
    // The engine says "connected" only after it has listed the rail's tools.
    tools: probe ? toolsFromDirectCloudTools(directTools) : splitPresentMissing(EXPECTED, EXPECTED),
    directTools,
    providerProjection,
    pluginCanaries,
    experimentalToolIds: {
      ...railIds,
      includesMcpTools,
      ...(!includesMcpTools && { limitation: IDS_LACK_MCP_TOOLS }),
    },
    failures: failures.filter((found) => found !== undefined),
  };
}

/**
 * The rail's own tool names differ from the names the engine uses, so they can't be matched one by
 * one. The result is all or nothing: if one of the rail's tools is missing, every expected tool is
 * shown as missing. An unchecked probe gives the unknown split.
 */
const toolsFromDirectCloudTools = ({ checked, missing }: CloudMcpDirectTools) =>
  checked
    ? splitPresentMissing(missing.length === 0 ? EXPECTED : [], EXPECTED)
    : unknownSplit(EXPECTED);

/**
 * The error text comes from the engine and goes into a report, so it is sanitized here for both
 * the rail and the server list.
 */
const engineStatusFromMcpStatus = ({ status, error }: EngineMcpStatus) => ({
  status,
  ...(error !== undefined && { error: sanitizeDiagnosticText(error) }),
});

/**
 * Sorting precedes the cut, so the same servers are shown whatever order the engine lists them in.
 * With 60 servers, serverCount is 60 and servers holds 50. The rail may be among those cut, which
 * is why cloudPresent is worked out from the full map.
 */
const engineInspectionFromStatuses = (statuses: Map<string, EngineMcpStatus>) => ({
  checked: true,
  cloudPresent: statuses.has(OMBRELAY_CLOUD_MCP_NAME),
  serverCount: statuses.size,
  servers: [...statuses]
    .map(([name, status]) => ({
      name: sanitizeDiagnosticText(name),
      ...engineStatusFromMcpStatus(status),
    }))
    .sort((one, other) => one.name.localeCompare(other.name))
    .slice(0, MAX_SERVERS_SHOWN),
});
