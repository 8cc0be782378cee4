import assert from "node:assert/strict";
import { test } from "node:test";
import { sanitizeDiagnosticText, sanitizeDiagnosticValue } from "./diagnostic-text.ts";

for (const text of [
  "brivane-cloud_search_capabilities",
  "mcp:token-store:*",
  "https://console.example/mcp/agent",
  "The bearer token was refused (401).",
]) {
  test(`"${text}" is shown as it is`, () => assert.equal(sanitizeDiagnosticText(text), text));
}

for (const text of [
  "Authorization: Bearer hunter2",
  "authorization=Basic aHVudGVyMg==",
  "authorization: ApiKey v1 hunter2",
  String.raw`{"body":"{\"token\":\"hunter2\"}"}`,
  '{"client_secret": "hunter2 and more"}',
  "https://ada:hunter2@mcp.example/",
  "No such host { auth: { user: 'ada', pass: 'hunter2' } }",
  "IMAP_PASS=hunter2 was refused",
  "GET https://mcp.example/?key=hunter2&page=2 failed",
  `${"x".repeat(1990)} x-api-key:hunter2hunter2`,
  "server ghp_hunter2hunter2hunter2hunter2hunter2h refused",
  "zq_mcp_at_x-hunter2 has expired",
]) {
  test(`a report never shows the secret of "${text.slice(0, 60)}"`, () => {
    // Run twice, since a global regular expression keeps its position between calls.
    for (const shown of [text, text].map(sanitizeDiagnosticText)) {
      assert.doesNotMatch(shown, /hunter2|aHVudGVy/);
    }
  });
}

test("a value keeps its shape and loses what stands under a secret's name", () => {
  const value = {
    accessToken: "a",
    tokenHash: "b",
    token: { present: true },
    tries: [1, null, "c"],
  };
  assert.deepEqual(sanitizeDiagnosticValue(value), { ...value, accessToken: "<redacted>" });
});
