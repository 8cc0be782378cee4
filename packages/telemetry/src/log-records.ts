// Log records: what a record keeps of the attributes it is given.
import type { Attributes } from "./spans.ts";
import { activeTraceContext, type SpanContext } from "./trace-context.ts";

const SEVERITIES = { info: 9, warn: 13, error: 17 };

export type Severity = keyof typeof SEVERITIES;

export const WARN = SEVERITIES.warn;

export type LogRecord = {
  time: number;
  severity: number;
  severityText: Severity;
  body: string;
  attributes: Attributes;
  span?: SpanContext;
};

/** Strings may hold what a member typed, so only these keys, which hold fixed words, are kept. */
const STRING_KEYS = new Set([
  "method",
  "name",
  "code",
  "signal",
  "http.route",
  "error.type",
  "brivane.error.code",
]);

const STANDARD_NAMES: Record<string, string> = {
  method: "http.request.method",
  status: "http.response.status_code",
  httpStatus: "http.response.status_code",
  durationMs: "duration_ms",
};

export function logRecordOf(
  severity: Severity,
  body: string,
  given: Record<string, unknown>,
): LogRecord {
  const attributes: Attributes = {};
  for (const [key, value] of Object.entries(given)) {
    const isKept =
      typeof value === "number" ||
      typeof value === "boolean" ||
      (typeof value === "string" && STRING_KEYS.has(key));
    if (isKept) attributes[STANDARD_NAMES[key] ?? key] = value;
  }
  return {
    time: Date.now(),
    severity: SEVERITIES[severity],
    severityText: severity,
    body,
    attributes,
    span: activeTraceContext(),
  };
}
