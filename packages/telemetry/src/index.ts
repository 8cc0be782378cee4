// What the app's programs report about themselves, under the organisation's level.
export {
  isTelemetryLevel,
  type LevelSource,
  lowerLevel,
  NEW_INSTALL_LEVEL,
  TELEMETRY_LEVELS,
  type TelemetryLevel,
} from "./levels.ts";
export type { ExportTarget } from "./pipeline.ts";
export type { Limits } from "./queue.ts";
export { referenceOf } from "./references.ts";
export { createRelayTransport, type Identity, type RelayTransport } from "./relay-transport.ts";
export type { RequestCall } from "./request-span.ts";
export { isScreenTemplate, type ScreenTemplate } from "./screen-templates.ts";
export {
  createTelemetry,
  type SpanHandle,
  type TelemetryOptions,
  type TelemetryService,
} from "./service.ts";
export { isErrorType } from "./thrown-errors.ts";
export { activeTraceContext, isTraceId, traceHeaders } from "./trace-context.ts";
