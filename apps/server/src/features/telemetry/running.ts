// The telemetry of each running server, found by its configuration.
import type { TelemetryService } from "@ombrelay/telemetry";
import type { ModelCalls } from "../../agent/models/model-calls.ts";
import { perServer } from "../../core/config/per-server.ts";
import type { ServerConfig } from "../../core/config/server-config.ts";
import type { LevelState } from "./level-state.ts";
import type { MessageSpans } from "./message-spans.ts";

export type ServerTelemetry = {
  /** What the server itself does. */
  telemetry: TelemetryService;
  /** What the window reports of its screens. */
  screens: TelemetryService;
  level: LevelState;
  /** Resolves when the stored level has been read, a moment after the start. */
  levelRead: Promise<void>;
  messages: MessageSpans;
  /** The spans of the calls that the model proxy forwards. */
  modelCalls: ModelCalls;
  stop(): Promise<void>;
};

const running = perServer<ServerTelemetry>();

/** None before the telemetry's start and after its stop. */
export const serverTelemetryOf = (config: ServerConfig): ServerTelemetry | undefined =>
  running.get(config);

export function keepServerTelemetry(config: ServerConfig, telemetry: ServerTelemetry): void {
  running.set(config, telemetry);
  config.logReceiver = telemetry.telemetry;
}

/** Does nothing when a later start has replaced this telemetry. */
export function forgetServerTelemetry(config: ServerConfig, telemetry: ServerTelemetry): void {
  if (running.get(config) !== telemetry) return;
  running.delete(config);
  config.logReceiver = undefined;
}
