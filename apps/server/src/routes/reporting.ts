// How much the app reports about itself: the organisation sets it, and the member may lower it.
import { isTelemetryLevel, TELEMETRY_LEVELS } from "@ombrelay/telemetry";
import { appWrite } from "../core/changes/write-steps.ts";
import type { ServerConfig } from "../core/config/server-config.ts";
import { ApiError, invalidPayload, jsonResponse } from "../core/http/errors.ts";
import { serverTelemetryOf } from "../features/telemetry/running.ts";
import type { RouteHandlers } from "./table.ts";

type Needs = { config: ServerConfig };

export function createReportingRoutes({ config }: Needs): RouteHandlers {
  const levelState = () => {
    const telemetry = serverTelemetryOf(config);
    if (telemetry) return telemetry.level;
    throw new ApiError(503, "telemetry_unavailable", "Telemetry has not started.");
  };
  const shown = () => {
    const { current, ceiling, choice, setBy } = levelState();
    return { level: current(), ceiling: ceiling(), choice: choice(), setBy: setBy() };
  };

  return {
    "GET /app/telemetry": () => jsonResponse(shown()),

    "PUT /app/telemetry": appWrite(async ({ readBody }) => {
      const { choice } = await readBody();
      if (choice !== null && !isTelemetryLevel(choice)) {
        const levels = TELEMETRY_LEVELS.map((level) => `"${level}"`).join(", ");
        throw invalidPayload(`choice must be ${levels}, or null to follow the organisation`);
      }
      return {
        action: "config.telemetry",
        summary: "Set how much the app reports",
        change() {
          levelState().setChoice(choice);
          return shown();
        },
      };
    }),
  };
}
