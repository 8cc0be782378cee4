// Which span is active, and how a trace travels between programs (W3C Trace Context).
import { AsyncLocalStorage } from "node:async_hooks";
import { randomFillSync } from "node:crypto";

export type SpanContext = {
  readonly traceId: string;
  readonly spanId: string;
  /** The span of another program. */
  readonly isRemote?: boolean;
};

type ReadableHeaders = { get(name: string): string | null };

// The desktop shell and the server it embeds each load this package in a bundle of their own, and
// both must see the one active span of the process.
const ACTIVE_SPAN = Symbol.for("brivane.telemetry.active-span");
const shared = globalThis as { [ACTIVE_SPAN]?: AsyncLocalStorage<SpanContext> };

/** The span that new work belongs to. It follows that work across awaits. */
export const activeSpan = (shared[ACTIVE_SPAN] ??= new AsyncLocalStorage<SpanContext>());

export function activeTraceContext(): SpanContext | undefined {
  const span = activeSpan.getStore();
  return span && { traceId: span.traceId, spanId: span.spanId };
}

/** The headers that carry the active trace on; none outside a span. */
export function traceHeaders(): { traceparent?: string } {
  const span = activeSpan.getStore();
  return span ? { traceparent: `00-${span.traceId}-${span.spanId}-01` } : {};
}

const TRACEPARENT =
  /^(?!ff)([\da-f]{2})-(?!0{32})([\da-f]{32})-(?!0{16})([\da-f]{16})-[\da-f]{2}(-.*)?$/;

/** The caller's span, when the request names a valid one. */
export function remoteParent(headers: ReadableHeaders): SpanContext | undefined {
  const [, version, traceId, spanId, rest] =
    TRACEPARENT.exec(headers.get("traceparent") ?? "") ?? [];
  if (!traceId || !spanId || (version === "00" && rest !== undefined)) return undefined;
  return { traceId, spanId, isRemote: true };
}

export const isTraceId = (value: unknown): value is string =>
  typeof value === "string" && /^[\da-f]{32}$/.test(value);

// Random bytes are fetched in bulk: one call for each id would cost more than the span.
const random = Buffer.alloc(8192);
let taken = random.length;

function randomHex(bytes: number): string {
  if (taken + bytes > random.length) {
    randomFillSync(random);
    taken = 0;
  }
  taken += bytes;
  return random.toString("hex", taken - bytes, taken);
}

export const newTraceId = (): string => randomHex(16);
export const newSpanId = (): string => randomHex(8);
