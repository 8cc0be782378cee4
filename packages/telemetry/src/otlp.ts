// Converts our records to OpenTelemetry's types and to OTLP JSON. Loaded only once something is
// sent, since its packages take longer to load than the server takes to start.
import { SpanKind, SpanStatusCode, ValueType } from "@opentelemetry/api";
import {
  JsonLogsSerializer,
  JsonMetricsSerializer,
  JsonTraceSerializer,
} from "@opentelemetry/otlp-transformer";
import { resourceFromAttributes } from "@opentelemetry/resources";
import type { ReadableLogRecord } from "@opentelemetry/sdk-logs";
import {
  AggregationTemporality,
  DataPointType,
  type ResourceMetrics,
} from "@opentelemetry/sdk-metrics";
import type { ReadableSpan } from "@opentelemetry/sdk-trace";
import type { DropCounts } from "./dropped-records.ts";
import type { LogRecord } from "./log-records.ts";
import type { Attributes, Span } from "./spans.ts";
import type { SpanContext } from "./trace-context.ts";

/** The service whose records these are. */
export type Source = { resource: Attributes; scope: { name: string; version: string } };

/**
 * SpanKind is numeric in the OpenTelemetry API, while our spans hold a word, so a new kind of span
 * needs its entry here.
 */
const KINDS = { server: SpanKind.SERVER, internal: SpanKind.INTERNAL };

/**
 * Builds plain objects with the fields of a finished SDK span, so no SDK tracer has to run. The
 * whole batch shares one resource object.
 */
function toReadableSpans(spans: Span[], source: Source): ReadableSpan[] {
  const resource = resourceFromAttributes(source.resource);
  return spans.map((span) => {
    // A span without an end time is treated as ending when it started, which gives it a duration
    // of 0 instead of NaN.
    const { name, attributes, parent, startTime, endTime = startTime } = span;
    return {
      name,
      kind: KINDS[span.kind],
      // The span itself is passed as the context, since it carries its own ids.
      spanContext: () => toolkitContext(span),
      parentSpanContext: parent && toolkitContext(parent),
      startTime: highResolution(startTime),
      endTime: highResolution(endTime),
      duration: highResolution(endTime - startTime),
      ended: true,
      status: { code: span.failed ? SpanStatusCode.ERROR : SpanStatusCode.UNSET },
      attributes,
      events: span.events.map((event) => ({ ...event, time: highResolution(event.time) })),
      links: [],
      resource,
      instrumentationScope: source.scope,
      droppedAttributesCount: 0,
      droppedEventsCount: 0,
      droppedLinksCount: 0,
    };
  });
}

/**
 * A record made outside any request has no span and so goes out without a span context. The
 * observed time repeats the record's own time.
 */
function toReadableLogs(records: LogRecord[], source: Source): ReadableLogRecord[] {
  const resource = resourceFromAttributes(source.resource);
  return records.map(({ time, severity, severityText, body, attributes, span }) => ({
    hrTime: highResolution(time),
    hrTimeObserved: highResolution(time),
    spanContext: span && toolkitContext(span),
    severityNumber: severity,
    severityText,
    body,
    attributes,
    resource,
    instrumentationScope: source.scope,
    droppedAttributesCount: 0,
  }));
}

/**
 * The sum is declared cumulative and monotonic: each value is read as the running total from
 * `since` until now, not as the increase since the last report. Each pair of signal and origin in
 * the series becomes one data point.
 */
function toResourceMetrics({ since, series }: DropCounts, source: Source): ResourceMetrics {
  const [startTime, endTime] = [highResolution(since), highResolution(Date.now())];
  return {
    resource: resourceFromAttributes(source.resource),
    scopeMetrics: [
      {
        scope: source.scope,
        metrics: [
          {
            descriptor: {
              name: "brivane.telemetry.dropped_records",
              description:
                "Records this service dropped instead of sending: queue full, or the receiver did not take them.",
              unit: "",
              valueType: ValueType.DOUBLE,
            },
            aggregationTemporality: AggregationTemporality.CUMULATIVE,
            dataPointType: DataPointType.SUM,
            isMonotonic: true,
            dataPoints: series.map(({ signal, origin, records }) => ({
              startTime,
              endTime,
              attributes: { signal, origin },
              value: records,
            })),
          },
        ],
      },
    ],
  };
}

/**
 * The flag agrees with the "01" that traceHeaders puts at the end of a traceparent.
 */
const toolkitContext = ({ traceId, spanId, isRemote }: SpanContext) => ({
  traceId,
  spanId,
  isRemote,
  traceFlags: 1, // sampled
});

/**
 * Splits off the whole seconds before scaling, because a current time in nanoseconds is beyond the
 * integers a number holds exactly. For 1500.25 ms, seconds is 1 and the remaining 500.25 ms become
 * 500250000 ns. Durations go through here as well.
 */
function highResolution(ms: number): [seconds: number, nanoseconds: number] {
  const seconds = Math.floor(ms / 1000);
  return [seconds, Math.round((ms - seconds * 1000) * 1e6)];
}

/**
 * The transports take their body as a string, but the serializers return bytes or undefined;
 * decoding undefined gives an empty string and doesn't throw.
 */
const asText = (bytes: Uint8Array | undefined) => new TextDecoder().decode(bytes);

export const spansAsJson = (spans: Span[], source: Source) =>
  asText(JsonTraceSerializer.serializeRequest(toReadableSpans(spans, source)));

export const logsAsJson = (records: LogRecord[], source: Source) =>
  asText(JsonLogsSerializer.serializeRequest(toReadableLogs(records, source)));

export const metricsAsJson = (counts: DropCounts, source: Source) =>
  asText(JsonMetricsSerializer.serializeRequest(toResourceMetrics(counts, source)));
