// Asks the rail itself for its tools, and keeps a trace of each step for support.
import { messageOf } from "@ombrelay/foundation/values/errors";
import { jsonIn } from "@ombrelay/foundation/values/json-text";
import { fieldsOf, isRecord } from "@ombrelay/foundation/values/plain-object";
import { steadyNow } from "@ombrelay/foundation/values/steady-clock";
import { sanitizeDiagnosticText } from "../../../agent/connectors/diagnostic-text.ts";
import {
  createMcpSession,
  eventsIn,
  type McpFetch,
  type McpReply,
} from "../../../agent/connectors/mcp-http.ts";
import { toolsOf } from "../../../agent/connectors/mcp-messages.ts";
import { authorizationHeader, type RailEntry } from "../../../agent/connectors/rail-address.ts";
import { isEventStream } from "../../../core/engine-client/event-stream.ts";
import { type CloudMcpFailure, type FailureRow, failure } from "./failure.ts";
import { PROBE_FAILURES } from "./failure-rows.ts";
import {
  engineProbeTimeoutMs,
  OMBRELAY_CLOUD_DIRECT_TOOL_NAMES as NAMES,
  type PresentMissingSplit,
  splitPresentMissing,
  unknownSplit,
} from "./tools.ts";
import { describeTransportError } from "./transport-error.ts";

const CLIENT = { name: "ombrelay-server-cloud-mcp-health", version: "1.0.0" };
/** Far more than a list of two tools. What is read may end up in a report. */
const MAX_REPLY_BYTES = 1024 * 1024;

/**
 * An entry is added for a thrown request as well; httpStatus is then absent and error says why.
 */
type Step = {
  step: "initialize" | "initialized_notice" | "tools_list";
  ok: boolean;
  httpStatus?: number;
  latencyMs: number;
  error?: unknown;
};

type CloudMcpProbeTrace = {
  endpoint: string;
  startedAt: string;
  latencyMs: number;
  protocolVersion: string | null;
  serverInfo: { name: string | null; version: string | null } | null;
  steps: Step[];
};

/**
 * With checked true and a failure, the rail responded but its response was no good. With checked
 * false and a failure, no usable exchange took place, and inspection.ts does not count that
 * failure.
 */
export type CloudMcpDirectTools = PresentMissingSplit & {
  /** False when the probe wasn't run or got no response. */
  checked: boolean;
  source: "mcp_tools_list";
  trace?: CloudMcpProbeTrace;
  error?: unknown;
  failure?: CloudMcpFailure;
};

export const directToolsNotChecked = (): CloudMcpDirectTools => ({
  checked: false,
  source: "mcp_tools_list",
  ...unknownSplit(NAMES),
});

/** For an entry that has passed the strict check. Never throws. */
export async function readDirectCloudTools(
  entry: RailEntry,
  fetch?: McpFetch,
): Promise<CloudMcpDirectTools> {
  const began = steadyNow();
  const url = String(entry.url);
  // Shared with askForTools, which fills it in as it goes. The steps and server facts gathered
  // before an error are therefore still there when the result is put together.
  const trace: CloudMcpProbeTrace = {
    endpoint: sanitizeDiagnosticText(url),
    startedAt: new Date().toISOString(),
    latencyMs: 0,
    protocolVersion: null,
    serverInfo: null,
    steps: [],
  };
  const session = createMcpSession({
    url,
    headers: { authorization: authorizationHeader(entry) ?? "" },
    timeoutMs: engineProbeTimeoutMs(),
    maxBytes: MAX_REPLY_BYTES,
    fetch,
  });
  // Catches what timed rethrows: a request that got no complete response, such as a refused
  // connection or a stalled body.
  const result = await askForTools(session, trace).catch((error: unknown) => {
    const transport = describeTransportError(error);
    const details = { endpoint: trace.endpoint, error: messageOf(error), transport };
    // The order of the spreads matters. The later one resets checked to false and the split to
    // unknown, while error and failure from the first remain.
    return { ...stopped(PROBE_FAILURES.unreachable, details), ...directToolsNotChecked() };
  });
  // The total is filled in on a copy, after both outcomes, so a failed probe carries its trace
  // too.
  return { ...result, trace: { ...trace, latencyMs: steadyNow() - began } };
}

async function askForTools(
  session: ReturnType<typeof createMcpSession>,
  trace: CloudMcpProbeTrace,
): Promise<CloudMcpDirectTools> {
  const { endpoint, steps } = trace;
  // The greeting has to come first: the session id it returns is sent with the later requests.
  const first = await timed(steps, "initialize", () => session.initialize(CLIENT));
  if (!first.ok) return refused(first, PROBE_FAILURES.initialize, endpoint);
  // Done before the next request, so the server's name and version survive a failure there.
  Object.assign(trace, serverFactsOf(first));

  // The reply is ignored, so a rail that answers the notice with 500 is still asked for its tools.
  // A thrown error does end the probe.
  await timed(steps, "initialized_notice", session.notifyInitialized);
  const listed = await timed(steps, "tools_list", () => session.request("tools/list"));
  if (!listed.ok) return refused(listed, PROBE_FAILURES.listTools, endpoint);

  // A status of 200 is not enough, as the body can hold a JSON-RPC error or a web page.
  const read = toolNamesFromMcpPayload(readMcpJsonRpcPayload(listed));
  if ("error" in read) return stopped(PROBE_FAILURES.unreadable, { endpoint, error: read.error });
  const split = splitPresentMissing(read.names, NAMES);
  // False when nothing is missing, and spreading false adds no field. If only search_capabilities
  // is listed, missing holds execute_capability and the failure carries the split as its details.
  const lacking = split.missing.length > 0 && failure(PROBE_FAILURES.toolMissing, split);
  return {
    checked: true,
    source: "mcp_tools_list",
    ...split,
    ...(lacking && { failure: lacking }),
  };
}

/**
 * Records the step whether send resolves or throws, then passes the outcome on unchanged, so that
 * the caller decides what ends the probe.
 */
async function timed(steps: Step[], step: Step["step"], send: () => Promise<McpReply>) {
  const began = steadyNow();
  try {
    const reply = await send();
    steps.push({ step, ok: reply.ok, httpStatus: reply.status, latencyMs: steadyNow() - began });
    return reply;
  } catch (thrown) {
    const error = describeTransportError(thrown);
    steps.push({ step, ok: false, latencyMs: steadyNow() - began, error });
    throw thrown;
  }
}

/**
 * For a rail that responded without giving a usable list: checked is true and all names are
 * missing. The error is taken from the failure, whose details have been sanitized, and not from
 * the raw argument.
 */
function stopped(row: FailureRow, details: object): CloudMcpDirectTools {
  const why = failure(row, details);
  const split = splitPresentMissing([], NAMES);
  return { checked: true, source: "mcp_tools_list", ...split, error: why.details, failure: why };
}

/**
 * Turns a reply with an error status into a result. For 401 and 403 the row's own retryable
 * stands. Otherwise the status decides: 502 is retryable, while 302 or 404 is not.
 */
function refused(reply: McpReply, otherwise: FailureRow, endpoint: string) {
  const { status } = reply;
  const details = { endpoint, status, response: readMcpJsonRpcPayload(reply) };
  if (status === 401) return stopped(PROBE_FAILURES.unauthorized, details);
  if (status === 403) return stopped(PROBE_FAILURES.forbidden, details);
  return stopped({ ...otherwise, retryable: status >= 500 }, details);
}

function serverFactsOf(reply: McpReply) {
  const { serverInfo, protocolVersion } = fieldsOf(
    jsonRpcRecord(readMcpJsonRpcPayload(reply))?.result,
  );
  const shown = (text: unknown) => (typeof text === "string" ? sanitizeDiagnosticText(text) : null);
  // The header wins over the version in the body. Both come from the rail, so they pass through
  // shown, which gives null for anything but text.
  return {
    protocolVersion: shown(reply.headers.get("mcp-protocol-version") ?? protocolVersion),
    serverInfo: isRecord(serverInfo)
      ? { name: shown(serverInfo.name), version: shown(serverInfo.version) }
      : null,
  };
}

const hasAnyOf = (value: unknown, ...keys: string[]): value is Record<string, unknown> =>
  isRecord(value) && keys.some((key) => key in value);

/** Of an event stream, the first event that is a JSON-RPC response counts. */
function readMcpJsonRpcPayload(reply: McpReply): unknown {
  // The second test catches streams sent without the matching content type, by a line that begins
  // with "data:".
  const isStream = isEventStream(reply) || /^data:/m.test(reply.text);
  const texts = isStream ? eventsIn(reply.text) : [reply.text].filter((text) => text.trim());
  // Text that isn't JSON is kept as it stands, so that a report can show what came instead.
  const values = texts.map((text) => jsonIn(text) ?? text);
  // If no value looks like a response, the first one is returned: "<html>" comes back as that
  // string, and a batch as its array. An empty body gives null.
  return values.find((value) => hasAnyOf(value, "result", "error", "id")) ?? values[0] ?? null;
}

/**
 * In a batch, the first item with a result or an error counts. A single object is returned
 * whatever its keys are, so callers must still check for them.
 */
function jsonRpcRecord(payload: unknown): Record<string, unknown> | undefined {
  if (Array.isArray(payload)) return payload.find((item) => hasAnyOf(item, "result", "error"));
  return isRecord(payload) ? payload : undefined;
}

function toolNamesFromMcpPayload(payload: unknown): { names: string[] } | { error: unknown } {
  const record = jsonRpcRecord(payload);
  if (!record) {
    return { error: { message: "MCP tools/list response was not a JSON-RPC object", payload } };
  }
  // Looked at before the result, so a record that has both counts as an error.
  if ("error" in record) return { error: record.error };
  const tools = toolsOf(record);
  // An empty array from toolsOf is truthy, so a rail without tools is reported as lacking them and
  // not as unreadable.
  if (tools) return { names: tools.map(({ name }) => name) };
  const message = "MCP tools/list result did not include a tools array";
  return { error: { message, payload: record } };
}
