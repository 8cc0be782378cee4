/*
 * Checks that networkFailureOf sorts error codes into their kinds, and that fetchOrFail rethrows
 * the very error it caught when the network was not the cause.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { fetchOrFail, networkFailureOf } from "./network-failure.ts";

// The codes of the last row match no pattern, so they get the fallback kind, connection.
for (const [kind, codes] of Object.entries({
  proxy: ["PROXY_CERTIFICATE_INVALID", "TUNNEL_CONNECTION_FAILED", "PAC_SCRIPT_FAILED"],
  "name-lookup": ["NAME_NOT_RESOLVED", "DNS_TIMED_OUT"],
  certificate: ["CERT_AUTHORITY_INVALID", "SSL_PROTOCOL_ERROR", "BAD_SSL_CLIENT_AUTH_CERT"],
  "server-answer": ["EMPTY_RESPONSE", "CONTENT_LENGTH_MISMATCH"],
  connection: ["CONNECTION_REFUSED", "TIMED_OUT", "SOCKS_CONNECTION_FAILED"],
})) {
  test(`${codes.join(", ")} are of the kind ${kind}`, () => {
    for (const code of codes.map((name) => `net::ERR_${name}`)) {
      const failure = networkFailureOf(
        new Error(`Failed: ${code} (1)`),
        "https://id.example:8443/a",
      );
      assert.deepEqual(failure, { kind, host: "id.example:8443", code });
    }
  });
}

test("a cancelled call and a programming error are never shown as network trouble", async () => {
  // The bare string holds a network code but is no Error, so it must come back as it was thrown.
  for (const thrown of [AbortSignal.abort().reason, new TypeError("oops"), "net::ERR_FAILED"]) {
    const call = fetchOrFail(
      () => Promise.reject(thrown),
      "https://id.example",
      {},
      () => new Error(),
    );
    await assert.rejects(call, (error) => error === thrown);
  }
});
