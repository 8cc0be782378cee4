// Spans as they are recorded: plain objects, since one is made for every request. They are
// converted to OpenTelemetry's types only when they are sent.
import type { BoundedQueue } from "./queue.ts";
import { newSpanId, newTraceId, type SpanContext } from "./trace-context.ts";

export type Attributes = Record<string, string | number | boolean>;

type SpanEvent = { name: string; time: number; attributes: Attributes };

/** Times are milliseconds since the epoch. */
export type Span = SpanContext & {
  name: string;
  kind: "server" | "internal";
  parent?: SpanContext;
  startTime: number;
  /** The start on the high-resolution clock. The wall clock has only whole milliseconds. */
  startedAt?: number;
  endTime?: number;
  attributes: Attributes;
  events: SpanEvent[];
  failed: boolean;
};

type SpanStart = Partial<Pick<Span, "kind" | "parent" | "startTime" | "attributes">>;

export type Tracer = ReturnType<typeof createTracer>;

/** A span without a parent starts a new trace. Spans that end go into the queue, or nowhere. */
export function createTracer(queue?: SpanQueue) {
  return {
    start(name: string, { kind = "internal", parent, startTime, attributes }: SpanStart): Span {
      const span: Span = {
        traceId: parent?.traceId ?? newTraceId(),
        spanId: newSpanId(),
        name,
        kind,
        // Not the span itself, which would keep all its ancestors in memory.
        parent: parent && contextOf(parent),
        startTime: startTime ?? Date.now(),
        startedAt: startTime === undefined ? performance.now() : undefined,
        attributes: { ...attributes },
        events: [],
        failed: false,
      };
      queue?.started(span);
      return span;
    },

    /** Only the first end counts. Passing a `failure` marks the span as failed. */
    end(span: Span, endTime?: number, failure?: string): void {
      if (span.endTime !== undefined) return;
      if (failure) markFailed(span, failure);
      const { startTime, startedAt } = span;
      const now = startedAt ? startTime + performance.now() - startedAt : Date.now();
      span.endTime = endTime ?? now;
      queue?.push(span);
    },
  };
}

const contextOf = ({ traceId, spanId, isRemote }: SpanContext): SpanContext => ({
  traceId,
  spanId,
  isRemote,
});

export function markFailed(span: Span, errorType: string): void {
  span.failed = true;
  span.attributes["error.type"] = errorType;
}

/** A queue that is also notified of a span's start. */
export type SpanQueue = BoundedQueue<Span> & { started(span: Span): void };
