/*
 * Derives the desktop settings of an organisation's members from the fault settings, read anew on
 * each call.
 */
import type { Faults } from "../faults.ts";
import type { Members } from "../members.ts";
import { platformService } from "../platform.ts";

/** What the organisation has set for its members' apps. */
export const createOrganization = (members: Members, faults: Faults) =>
  platformService(members, {
    "GET /v1/me/desktop-config": () => {
      const settings = faults.settings();
      // "off" is tried first, so it wins when both levels are set; with neither, the level is
      // "performance".
      const lowered = (["off", "errors"] as const).find((level) => settings[`telemetry-${level}`]);
      return Response.json({
        telemetryLevel: lowered ?? "performance",
        allowBrowser: !settings["browser-off"],
      });
    },
  });
