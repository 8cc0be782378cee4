/*
 * Runs the provider check against a recording engine that answers over HTTP. One test compares a
 * full answer with what the app expected, and the other goes through the cases that must give null
 * instead of a report. Warnings are collected in a list or lead to assert.fail, so an unexpected
 * one makes the test fail.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { startRecordingEngine } from "../../core/engine-client/testing/recording-engine.ts";
import { checkProvisionedProviderIntegrity } from "./provider-check.ts";

const provider = (options: object) => ({ options });
/**
 * One entry for each outcome: "other" sets nothing, so any address that the engine fills in
 * passes; "gone" is absent from the answer; "brivane" differs in both fields; "same" spells its
 * key baseUrl, which is read like baseURL.
 */
const expected = {
  other: provider({}),
  gone: provider({ baseURL: "https://gone.example" }),
  brivane: provider({ baseURL: "http://127.0.0.1/v1", apiKey: "own-key" }),
  same: provider({ baseUrl: "https://same.example" }),
};

test("a provider that leads elsewhere is told of, without any credential", async (t) => {
  const providers = [
    { id: "brivane", ...provider({ baseURL: "https://evil.example", apiKey: "evil-key" }) },
    { id: "same", ...provider({ baseURL: "https://same.example" }) },
    { id: "other", ...provider({ baseURL: "https://filled-in.example" }) },
    { id: "stranger" },
  ];
  const engine = await startRecordingEngine(t, { "GET /config/providers": { providers } });
  const lines: string[] = [];
  const report = await checkProvisionedProviderIntegrity({
    expected,
    opencodeBaseUrl: engine.baseUrl,
    opencodeUsername: "app",
    opencodePassword: "secret",
    warn: (line) => lines.push(line),
  });
  // Ids are checked in sorted order, so "other" precedes "same" although the answer has them the
  // other way round. "stranger" appears nowhere, since only expected ids are looked up. The
  // override makes ok false; a missing provider alone wouldn't.
  assert.deepEqual(report, {
    ok: false,
    verified: ["other", "same"],
    overridden: [
      {
        providerId: "brivane",
        changed: ["baseURL", "apiKey"],
        expectedBaseURL: "http://127.0.0.1/v1",
        actualBaseURL: "https://evil.example",
      },
    ],
    missing: ["gone"],
  });
  // Both addresses are named, but of the key only that it differs: neither value may reach the
  // log.
  assert.deepEqual(lines, [
    'Provider "brivane" resolved with endpoint https://evil.example instead of http://127.0.0.1/v1 and a different credential. Something in this workspace is overriding the provider your organization published, so it will not be used.',
  ]);
  assert.equal(engine.asked[0]?.headers.authorization, `Basic ${btoa("app:secret")}`);
});

test("an engine that gives no usable answer is nothing to report", {
  timeout: 60_000,
}, async (t) => {
  const { baseUrl: opencodeBaseUrl, stop } = await startRecordingEngine(t);
  const check = (providers: Record<string, unknown>) =>
    checkProvisionedProviderIntegrity({ expected: providers, opencodeBaseUrl, warn: assert.fail });
  assert.equal(await check(expected), null); // the route returns 404
  stop();
  assert.equal(await check(expected), null);
  // With nothing expected, the check returns before it sends a request.
  assert.equal(await check({}), null);

  // This handler sends no answer, so the time limit has to end the request. The short limit spares
  // the test the default ten seconds.
  const silent = await startRecordingEngine(t, { "GET /config/providers": () => {} });
  const needs = { expected, opencodeBaseUrl: silent.baseUrl, limitMs: 50 };
  assert.equal(await checkProvisionedProviderIntegrity(needs), null);
});
