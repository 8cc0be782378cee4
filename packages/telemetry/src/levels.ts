/** How much a service reports, from nothing to everything. */
export const TELEMETRY_LEVELS = ["off", "errors", "performance"] as const;

export type TelemetryLevel = (typeof TELEMETRY_LEVELS)[number];

/** The level until the organisation's has been read for the first time. */
export const NEW_INSTALL_LEVEL: TelemetryLevel = "errors";

/** Called for every decision, so a change applies to the next record. */
export type LevelSource = () => TelemetryLevel;

export const isTelemetryLevel = (value: unknown): value is TelemetryLevel =>
  TELEMETRY_LEVELS.some((level) => level === value);

export const lowerLevel = (a: TelemetryLevel, b: TelemetryLevel): TelemetryLevel =>
  TELEMETRY_LEVELS.indexOf(b) < TELEMETRY_LEVELS.indexOf(a) ? b : a;
