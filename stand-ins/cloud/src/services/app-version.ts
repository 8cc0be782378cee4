import type { Members } from "../members.ts";
import { platformService } from "../platform.ts";

/** The newest version of each edition. Anyone may ask. */
export const createAppVersion = (members: Members) =>
  platformService(
    members,
    {},
    {
      "GET /v1/app-version": (request) => {
        const app = new URL(request.url).searchParams.get("app") ?? "normal";
        return Response.json({ app, latestAppVersion: "0.18.2" });
      },
    },
  );
