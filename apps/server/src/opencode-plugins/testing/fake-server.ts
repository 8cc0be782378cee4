import type { TestContext } from "node:test";
import { jsonIn } from "@ombrelay/foundation/values/json-text";
import { serve } from "../../core/http/listener.ts";

/**
 * Takes the local server's place for the plugins of this process until the test ends. `respond` gets
 * each request's JSON body.
 */
export async function fakeLocalServer(
  t: TestContext,
  respond: (body: unknown) => Response | Promise<Response>,
) {
  const { port, stop } = await serve({
    hostname: "127.0.0.1",
    port: 0,
    fetch: async (request) => respond(jsonIn(await request.text())),
  });
  t.after(stop);
  process.env["OMBRELAY_SERVER_URL"] = `http://127.0.0.1:${port}`;
}
