/*
 * Calls the Host check and the CORS step directly on hand-made requests, with no listener running.
 * Tables pair inputs with their expected outcomes, and the last test passes in a real fetched
 * response.
 */
import assert from "node:assert/strict";
import { hostname } from "node:os";
import { test } from "node:test";
import { validateHostHeader, withCors } from "./host-and-cors.ts";

const asked = (headers: Record<string, string>) => new Request("http://127.0.0.1/", { headers });

test("a request is answered only when it was sent to this computer", async (t) => {
  t.after(() => delete process.env["OMBRELAY_ALLOWED_HOSTS"]);
  // The blank entry becomes an empty name, which must not admit ":8787", whose host part is empty
  // too. Spaces and capitals don't count, so " Desk.example " matches "desk.EXAMPLE:80".
  process.env["OMBRELAY_ALLOWED_HOSTS"] = " Desk.example , ,other.example";
  // Brackets come off only when the header has a colon: "[evil.example]:80" is judged as
  // "evil.example", while "[localhost]" keeps its brackets and equals no allowed name.
  for (const [host, allowed] of [
    ["127.0.0.1:8787", true],
    ["192.0.2.7", true],
    ["[::1]:8787", true],
    ["[::1]", true],
    ["LOCALHOST:1", true],
    ["app.localhost", true],
    [hostname().toUpperCase(), true],
    [`${hostname()}.local:80`, true],
    ["desk.EXAMPLE:80", true],
    ["evil.example", false],
    ["localhost.evil.example", false],
    ["127.0.0.1.evil.example:8787", false],
    ["evillocalhost", false],
    ["[evil.example]:80", false],
    ["[localhost]", false],
    [":8787", false],
  ] as const) {
    const refusal = validateHostHeader(asked({ host }));
    assert.equal(refusal?.status, allowed ? undefined : 400, host);
  }
  const required = { code: "invalid_host", message: "Host header is required" };
  assert.deepEqual(await validateHostHeader(asked({}))?.json(), required);
});

test("only the pages of an allowed origin may read an answer", () => {
  const here = "http://here.example";
  // Origins are compared as whole strings, so another port is another origin. With "*" listed,
  // even a request without an origin gets the headers.
  for (const [corsOrigins, origin, allowed] of [
    [[], here, null],
    [[here], here, here],
    [[here], `${here}:81`, null],
    [[here], undefined, null],
    [[here, "*"], here, "*"],
    [["*"], undefined, "*"],
  ] as const) {
    const request = asked(origin ? { origin } : {});
    const answer = new Response("a", { status: 201, headers: { Vary: "Accept" } });
    const { status, headers } = withCors(answer, request, { corsOrigins: [...corsOrigins] });
    assert.equal(status, 201);
    assert.equal(headers.get("access-control-allow-origin"), allowed);
    assert.equal(headers.get("access-control-expose-headers"), allowed && "X-Request-Id");
    assert.equal(headers.get("vary"), allowed ? "Origin" : "Accept");
  }
});

test("an answer passed on from elsewhere can be opened too", async () => {
  const fetched = await fetch("data:text/plain,a");
  assert.throws(() => fetched.headers.set("a", "b")); // a fetched response's headers are read-only
  // Setting a header throws inside, so the result is a new response around the same body.
  const answer = withCors(fetched, asked({}), { corsOrigins: ["*"] });
  assert.equal(answer.headers.get("access-control-allow-origin"), "*");
  assert.equal(await answer.text(), "a");
});
