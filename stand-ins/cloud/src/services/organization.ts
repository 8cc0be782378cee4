import type { Faults } from "../faults.ts";
import type { Members } from "../members.ts";
import { platformService } from "../platform.ts";

/** What the organisation has set for its members' apps. */
export const createOrganization = (members: Members, faults: Faults) =>
  platformService(members, {
    "GET /v1/me/desktop-config": () =>
      Response.json({ telemetryLevel: "off", allowBrowser: !faults.settings()["browser-off"] }),
  });
