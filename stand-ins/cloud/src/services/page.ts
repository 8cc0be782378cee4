/** The page at "/": what came in, reports, traces, counts, the faults, who signs in, examples. */
import { readFileSync } from "node:fs";
import { publishExamples } from "../artifacts/examples.ts";
import type { ArtifactStore } from "../artifacts/store.ts";
import type { Faults } from "../faults.ts";
import { MEMBERS, type Members } from "../members.ts";
import type { RequestLog } from "../request-log.ts";
import { errorObject, Refusal, type Service } from "../service.ts";
import { webPage } from "../web-page.ts";
import type { Report } from "./reports.ts";
import { type TelemetryState, traceTrees } from "./telemetry.ts";
import type { UsageState } from "./usage.ts";

/**
 * Shows and steers the running state of objects that are handed in. The HTML is read once, while
 * each GET /requests builds a new snapshot from the faults, members, reports, spans, sums and
 * request log. The POST routes change the faults and the member in the browser through those same
 * objects, so the next snapshot shows the change.
 */
type Needs = {
  faults: Faults;
  log: RequestLog;
  members: Members;
  reports: Report[];
  artifacts: ArtifactStore;
  telemetry: TelemetryState;
  usage: UsageState;
};

export function createPage(needs: Needs): Service {
  const { faults, log, members, reports, artifacts, telemetry, usage } = needs;
  const html = readFileSync(new URL("./page.html", import.meta.url), "utf8");
  let examples: ReturnType<typeof publishExamples> | undefined;
  // A function rather than a value, so that nothing in the answer is older than the call. Each
  // request's body is cut out and replaced by hasBody; the text itself comes from GET
  // /requests/:id/body.
  const state = () => ({
    faults: faults.text(),
    members: MEMBERS.map(({ sub, name }) => ({ sub, name })),
    member: members.inBrowser().sub,
    reports,
    traces: traceTrees(telemetry.spans),
    counts: Object.entries(usage.sums)
      .map(([key, sum]) => `${key}: ${sum}`)
      .sort(),
    requests: log.requests.map(({ body, ...entry }) => ({ ...entry, hasBody: body !== "" })),
  });
  return {
    showsContent: false,
    errorBody: errorObject,
    endpoints: {
      "GET /": () =>
        new Response(html, { headers: { "content-type": "text/html; charset=utf-8" } }),
      "POST /": async (request) => {
        faults.change(await request.text());
        return Response.json({ faults: faults.text() });
      },
      "POST /member": async (request) => {
        members.switchMember(await request.text());
        return Response.json({ member: members.inBrowser().sub });
      },
      "GET /examples": () => {
        // Publishes on the first visit only: ??= keeps the result, so later visits show the same
        // two pages.
        const { poll, forbidden } = (examples ??= publishExamples(artifacts));
        return webPage("A colleague's pages", [
          `With records: ${poll}`,
          `Not shared: ${forbidden}`,
        ]);
      },
      "GET /requests": () => Response.json(state()),
      "GET /requests/:id/body": (_request, { id }) => {
        const entry = log.requests.find((one) => String(one.id) === id);
        // An unknown id and an entry with an empty body both end here.
        if (!entry?.body) throw new Refusal(404, "not_found", "It isn't kept any more.");
        const headers = { "content-type": "text/plain; charset=utf-8" };
        return new Response(indented(entry.body), { headers });
      },
    },
  };
}

/**
 * Text that isn't JSON comes back unchanged, as the parse error is swallowed; {"a":1} comes back
 * on three lines.
 */
function indented(body: string) {
  try {
    return JSON.stringify(JSON.parse(body), null, 2);
  } catch {
    return body;
  }
}
