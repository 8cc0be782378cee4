// Checks an OTLP JSON body against the code that was generated from the published schema.
import assert from "node:assert/strict";
import { createRequire } from "node:module";

const { collector } = createRequire(import.meta.url)("otlp-schema/build/src/generated/root.js")
  .opentelemetry.proto;

const REQUESTS = {
  traces: collector.trace.v1.ExportTraceServiceRequest,
  logs: collector.logs.v1.ExportLogsServiceRequest,
  metrics: collector.metrics.v1.ExportMetricsServiceRequest,
};

/** A field that the schema lacks, or a value of another type, doesn't survive the way to bytes and back. */
export function assertFitsSchema(signal: string, body: object): void {
  const Request = REQUESTS[signal as keyof typeof REQUESTS];
  const bytes = Request.encode(Request.fromObject(body)).finish();
  const options = { longs: String, bytes: String, defaults: true };
  const survived = new Set(leavesOf(Request.toObject(Request.decode(bytes), options)));
  assert.deepEqual(
    leavesOf(body).filter((leaf) => !survived.has(leaf)),
    [],
  );
}

const leavesOf = (value: unknown, path = ""): string[] =>
  value instanceof Object
    ? Object.entries(value).flatMap(([key, inner]) => leavesOf(inner, `${path}.${key}`))
    : [`${path} = ${value}`];
