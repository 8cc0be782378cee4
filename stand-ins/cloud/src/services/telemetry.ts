/** The telemetry relay. It takes OTLP JSON, and refuses what an app must never send. */
import type { Members } from "../members.ts";
import { platformService } from "../platform.ts";
import { isJsonObject, type JsonObject, jsonBodyOf, Refusal } from "../service.ts";

/** Where each signal keeps its records: by resource, then by scope. */
const SIGNALS = {
  traces: ["resourceSpans", "scopeSpans", "spans"],
  logs: ["resourceLogs", "scopeLogs", "logRecords"],
  metrics: ["resourceMetrics", "scopeMetrics", "metrics"],
} as const;

/**
 * The limit of each list in the state, counted in posts and in spans.
 */
const KEPT = 2000;
const STATUS_ERROR = 2;
/**
 * OTLP numbers severities upwards, with warnings from 13 and errors from 17, so isError lets
 * warnings through too.
 */
const SEVERITY_WARN = 13;

/**
 * A span in flat form, as spanOf makes it and traceTrees reads it. The service comes from the
 * resource around it.
 */
export type ReceivedSpan = {
  service: string;
  name: string;
  traceId: string;
  spanId: string;
  parentSpanId: string | undefined;
  /** Milliseconds. */
  start: number;
  took: number;
  /** The error's type, when it failed. */
  failure: string | undefined;
  attributes: JsonObject;
};

export type TelemetryState = ReturnType<typeof createTelemetryRelay>["state"];

export function createTelemetryRelay(members: Members) {
  /** The latest of each. A post is kept as it came, also when it was refused. */
  const state = {
    posts: [] as { signal: string; isAnonymous: boolean; isTaken: boolean; body: JsonObject }[],
    spans: [] as ReceivedSpan[],
  };

  async function take(request: Request, signal: string, isAnonymous: boolean) {
    // Asks for own properties, so that a signal called "toString" is unknown and not found on the
    // prototype.
    if (!Object.hasOwn(SIGNALS, signal)) throw new Refusal(404, "not_found", "No such signal.");
    const post = { signal, isAnonymous, isTaken: false, body: await jsonBodyOf(request) };
    // Kept before the checks. When one of them throws, the post stays in the list with isTaken
    // false.
    keep(state.posts, [post]);
    const records = recordsIn(post.body, SIGNALS[signal as keyof typeof SIGNALS]);
    // One record that is no error refuses the whole post. An empty list of records passes.
    if (isAnonymous) {
      requireAnonymous(request);
      if (!records.every(({ record }) => isError(record)))
        throw invalid("Without a sign-in only errors are taken.");
    }
    // spanOf runs over all records before keep is called, so one malformed span keeps the whole
    // post out of state.spans.
    if (signal === "traces") keep(state.spans, records.map(spanOf));
    // Changes the very object that state.posts holds, so it must not be copied on the way in.
    post.isTaken = true;
    return Response.json({});
  }

  const service = platformService(
    members,
    { "POST /v1/telemetry/:signal": (request, { signal = "" }) => take(request, signal, false) },
    {
      "POST /v1/telemetry-anon/:signal": (request, { signal = "" }) => take(request, signal, true),
    },
  );
  return { service, state };
}

/**
 * Drops the oldest beyond the limit, in place, so that the state handed out stays the same list.
 * 1990 items and 30 more make 2020, and the first 20 go. Below the limit the count is negative,
 * and splice removes nothing.
 */
function keep<Item>(list: Item[], more: Item[]) {
  list.push(...more);
  list.splice(0, list.length - KEPT);
}

export const invalid = (message: string) => new Refusal(400, "invalid_request", message);

/** Refuses a call that says who sent it, or that can be tied to a trace which does. */
export function requireAnonymous({ headers }: Request) {
  const telling = ["authorization", "x-brivane-org", "traceparent"].find((name) =>
    headers.has(name),
  );
  if (telling) throw invalid(`This call must not have the header "${telling}".`);
}

/**
 * A missing list is refused like a wrong one; an empty list is fine.
 */
function listAt(owner: JsonObject, name: string): JsonObject[] {
  const list = owner[name];
  if (Array.isArray(list) && list.every(isJsonObject)) return list;
  throw invalid(`"${name}" must be a list of objects.`);
}

/**
 * Lets callers read a field of something that may be missing or no object: they get undefined and
 * no exception.
 */
const fieldsOf = (value: unknown): JsonObject => (isJsonObject(value) ? value : {});

/**
 * OTLP wraps a value in an object named for its type. `{ key: "service.name", value: {
 * stringValue: "app" } }` becomes `{ "service.name": "app" }`, whatever the type. Of two equal
 * keys the later wins.
 */
const attributesOf = (owner: unknown): JsonObject =>
  Object.fromEntries(
    listAt(fieldsOf(owner), "attributes").map(({ key, value }) => [
      key,
      Object.values(fieldsOf(value))[0],
    ]),
  );

/**
 * Flattens the three levels of a post into one list and gives each record the service of its
 * resource. The names of the levels come from SIGNALS.
 */
const recordsIn = (
  body: JsonObject,
  [resources, scopes, records]: readonly [string, string, string],
) =>
  listAt(body, resources).flatMap((one) => {
    const service = attributesOf(one["resource"])["service.name"];
    if (typeof service !== "string") throw invalid("A resource must name its service.");
    return listAt(one, scopes).flatMap((scope) =>
      listAt(scope, records).map((record) => ({ service, record })),
    );
  });

/**
 * Spans carry a status, log records a severity. Where the severity is missing, Number gives NaN,
 * and the comparison is false.
 */
const isError = ({ status, severityNumber }: JsonObject) =>
  fieldsOf(status)["code"] === STATUS_ERROR || Number(severityNumber) >= SEVERITY_WARN;

function spanOf({ service, record }: { service: string; record: JsonObject }): ReceivedSpan {
  const { name, traceId, spanId, parentSpanId } = record;
  // Tests both ids at once, joined by a space: 32 and 16 hex digits in lower case. A missing id
  // turns into the text "undefined" and fails.
  if (typeof name !== "string" || !/^[\da-f]{32} [\da-f]{16}$/.test(`${traceId} ${spanId}`)) {
    throw invalid("A span needs a name, a trace id and a span id.");
  }
  const attributes = attributesOf(record);
  // Nanoseconds to milliseconds: "1500000000" becomes 1500.
  const start = Number(record["startTimeUnixNano"]) / 1e6;
  return {
    service,
    name,
    traceId: String(traceId),
    spanId: String(spanId),
    parentSpanId: typeof parentSpanId === "string" ? parentSpanId : undefined,
    start,
    took: Number(record["endTimeUnixNano"]) / 1e6 - start,
    failure: isError(record) ? String(attributes["error.type"]) : undefined,
    attributes,
  };
}

/** Each trace as an indented tree of text, the newest first. */
export function traceTrees(spans: readonly ReceivedSpan[]): string[] {
  // Sorts a copy, so the relay's own list keeps its order. Grouping preserves this order, which
  // puts siblings by start and, once reversed, the trace that began last on top.
  const byStart = spans.toSorted((a, b) => a.start - b.start);
  return [...Map.groupBy(byStart, ({ traceId }) => traceId)].reverse().map(([traceId, trace]) => {
    const ids = new Set(trace.map(({ spanId }) => spanId));
    // A span whose parent isn't in the list, perhaps because keep dropped it, goes under "" and is
    // shown as a root. No span id is empty, so "" can't clash with one.
    const children = Map.groupBy(trace, ({ parentSpanId = "" }) =>
      ids.has(parentSpanId) ? parentSpanId : "",
    );
    // Writes a span and then its children, two spaces deeper: a root has two spaces, its child
    // four.
    const below = (parent: string, indent: string): string[] =>
      (children.get(parent) ?? []).flatMap((span) => [
        indent + lineOf(span),
        ...below(span.spanId, `${indent}  `),
      ]);
    return [`${traceId} (${trace[0]?.service})`, ...below("", "  ")].join("\n");
  });
}

/**
 * Gives, for example, "chat: 1200 ms, 50 tokens in, 7 out, FAILED: timeout". The token part is
 * left out without an input count, the last part without a failure.
 */
function lineOf({ name, took, failure, attributes }: ReceivedSpan): string {
  const [input, output] = ["input", "output"].map(
    (way) => attributes[`gen_ai.usage.${way}_tokens`],
  );
  const tokens = input === undefined ? "" : `, ${input} tokens in, ${output} out`;
  return `${name}: ${Math.round(took)} ms${tokens}${failure ? `, FAILED: ${failure}` : ""}`;
}
