// How much the app reports about itself: the organisation sets it, and the member may lower it.
// The window also posts its own records here, so that they too leave only at that level.
import { isTelemetryLevel, TELEMETRY_LEVELS } from "@ombrelay/telemetry";
import { isUsageRole } from "@ombrelay/types/usage-lists";
import { appWrite } from "../core/changes/write-steps.ts";
import { readJsonBody, readJsonObjectBody } from "../core/http/bodies.ts";
import { ApiError, invalidPayload, jsonResponse } from "../core/http/errors.ts";
import { readScreenRecords, recordScreens } from "../features/telemetry/screen-records.ts";
import type { ServerTelemetry } from "../features/telemetry/start.ts";
import type { UsageInsights } from "../features/usage/counter.ts";
import { readUsageRecords } from "../features/usage/sources.ts";
import type { RouteHandlers } from "./table.ts";

type Needs = {
  /** Undefined until it has started. */
  telemetry: ServerTelemetry | undefined;
  /** Undefined where nothing is counted. */
  usage: UsageInsights | undefined;
};

export function createReportingRoutes({ telemetry, usage }: Needs): RouteHandlers {
  // The telemetry routes go through this, so before telemetry has started they answer 503 instead
  // of failing on undefined.
  const running = () => {
    if (telemetry) return telemetry;
    throw new ApiError(503, "telemetry_unavailable", "Telemetry has not started.");
  };
  const shown = () => {
    // The functions are taken off the level and called on their own, so they must not depend on
    // "this".
    const { current, ceiling, choice, setBy } = running().level;
    return { level: current(), ceiling: ceiling(), choice: choice(), setBy: setBy() };
  };

  return {
    "GET /app/telemetry": () => jsonResponse(shown()),

    "PUT /app/telemetry": appWrite(async ({ readBody }) => {
      const { choice } = await readBody();
      // Null is a real choice, while a missing field is refused, so a body that forgets the choice
      // can't clear it by accident.
      if (choice !== null && !isTelemetryLevel(choice)) {
        const levels = TELEMETRY_LEVELS.map((level) => `"${level}"`).join(", ");
        throw invalidPayload(`choice must be ${levels}, or null to follow the organisation`);
      }
      return {
        action: "config.telemetry",
        summary: "Set how much the app reports",
        // The body has been checked by now, so a refused choice never reaches this step.
        change() {
          running().level.setChoice(choice);
          // Switching off also discards the usage that is still held. The other levels leave it
          // alone.
          if (choice === "off") usage?.dropHeld();
          // Read after the change, because the level that results may differ from the choice:
          // "performance" under an organisation's "errors" still gives "errors".
          return shown();
        },
      };
    }),

    async "POST /app/telemetry/screens"({ request }) {
      // Taken before the body is read, so without telemetry the answer is 503 whatever was posted.
      const { screens } = running();
      const records = readScreenRecords(await readJsonBody(request));
      recordScreens(screens, records);
      return jsonResponse({ accepted: records.length });
    },

    async "GET /app/usage"() {
      // Available tells a server that counts nothing from one where the member has switched
      // counting off.
      if (!usage) return jsonResponse({ available: false, off: false, paused: false });
      return jsonResponse({
        available: true,
        off: await usage.memberOff(),
        paused: usage.paused(),
      });
    },

    "PUT /app/usage": appWrite(async ({ readBody }) => {
      const { off } = await readBody();
      // Only a real boolean will do; "false" as text is refused, not taken as true.
      if (typeof off !== "boolean") throw invalidPayload("off must be true or false");
      return {
        action: "config.usage",
        summary: "Set whether the app counts what it is used for",
        async change() {
          // Where nothing is counted there is nowhere to keep the choice. The answer repeats it,
          // with available set to false.
          await usage?.setMemberOff(off);
          return { available: usage !== undefined, off };
        },
      };
    }),

    async "PUT /app/usage/person"({ request }) {
      const { role, signedOut } = await readJsonObjectBody(request);
      // Signing out wins over a role sent along with it. Without it, an unknown or missing role is
      // passed on as null, which replaces the earlier one.
      if (signedOut === true) usage?.accountLeft();
      else usage?.setRole(isUsageRole(role) ? role : null);
      return jsonResponse({ ok: true });
    },

    async "POST /app/usage/records"({ request }) {
      const records = readUsageRecords(await readJsonBody(request));
      // Where nothing is counted the records are dropped, but the sender gets the same answer.
      usage?.record(records);
      return jsonResponse({ accepted: records.length });
    },
  };
}
