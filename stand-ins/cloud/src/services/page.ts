/** The page at "/": what came in, and the faults. */
import { readFileSync } from "node:fs";
import type { Faults } from "../faults.ts";
import type { RequestLog } from "../request-log.ts";
import { errorObject, Refusal, type Service } from "../service.ts";

type Needs = { faults: Faults; log: RequestLog };

export function createPage({ faults, log }: Needs): Service {
  const html = readFileSync(new URL("./page.html", import.meta.url), "utf8");
  const state = () => ({
    faults: faults.text(),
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
      "GET /requests": () => Response.json(state()),
      "GET /requests/:id/body": (_request, { id }) => {
        const entry = log.requests.find((one) => String(one.id) === id);
        if (!entry?.body) throw new Refusal(404, "not_found", "It isn't kept any more.");
        const headers = { "content-type": "text/plain; charset=utf-8" };
        return new Response(indented(entry.body), { headers });
      },
    },
  };
}

function indented(body: string) {
  try {
    return JSON.stringify(JSON.parse(body), null, 2);
  } catch {
    return body;
  }
}
