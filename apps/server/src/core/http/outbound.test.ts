/*
 * Calls three local echo servers through the outbound clients and reads from each reply which
 * trace header arrived. One server stands as the upstream, one is vouched for and one is unknown
 * to the module.
 */
import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { createTelemetry } from "@ombrelay/telemetry";
import { serve } from "./listener.ts";
import type { HttpRequest } from "./messages.ts";

/** A service that echoes the trace header it received. */
async function service(t: TestContext) {
  // Without the header this is `new Response(null)`, whose text is the empty string expected
  // below.
  const fetch = ({ headers }: HttpRequest) => new Response(headers.get("traceparent"));
  const { port, stop } = await serve({ hostname: "127.0.0.1", port: 0, fetch });
  t.after(stop);
  return `http://127.0.0.1:${port}`;
}

test("only the maker's own services learn the trace of a call", async (t) => {
  const [modelApi, vouchedFor, stranger] = await Promise.all([service(t), service(t), service(t)]);
  // outbound.ts fixes its own origin while it loads, so the variable has to be set before the
  // import, which is therefore dynamic.
  process.env["BRIVANE_UPSTREAM_BASE"] = `${modelApi}/v1`;
  const { externalFetch, loopbackFetch, vouchBrivaneOrigins } = await import("./outbound.ts");
  // The first entry has no origin and matches nothing; the second counts by its origin alone, so
  // its path is ignored.
  vouchBrivaneOrigins(() => ["no address", `${vouchedFor}/api`]);

  const told = async (...[address, options]: Parameters<typeof externalFetch>) =>
    (await externalFetch(address, options)).text();
  const inSpan = createTelemetry({ service: "test", version: "1" }).startSpan("call").run;

  const trace = await inSpan(() => told(`${modelApi}/v1/models`));
  assert.match(trace, /^00-[\da-f]{32}-[\da-f]{16}-01$/);
  assert.equal(await inSpan(() => told(new URL(vouchedFor))), trace);
  assert.equal(await inSpan(() => told(modelApi, { headers: { Traceparent: "own" } })), "own");
  assert.equal(await inSpan(() => told(stranger)), "");
  assert.equal(await inSpan(async () => (await loopbackFetch(modelApi)).text()), "");
  assert.equal(await told(modelApi), "");
});
