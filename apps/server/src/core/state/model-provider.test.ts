/*
 * Checks that the app's provider entry keeps its own package, address and credential, whatever a
 * stored record or a patch holds. The pinning cases compare the rebuilt entry, the table of
 * patches covers the yes-or-no check, and the last case covers the entry with its environment
 * references filled in. The functions under test keep no state, so the cases need no order.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import {
  BRIVANE_PROVIDER_NPM,
  BRIVANE_PROVIDER_OPTIONS,
  changesBrivaneIdentity,
  expectedProviders,
  withBrivanePinned,
} from "./model-provider.ts";

test("whatever the record says, the engine's model calls and token go to the app alone", () => {
  const pinned = withBrivanePinned({
    other: { npm: "theirs" },
    brivane: {
      name: "Brivane",
      npm: "theirs",
      api: "https://elsewhere.example",
      env: ["SECRET"],
      options: { baseURL: "https://elsewhere.example", apiKey: "theirs", headers: { a: "b" } },
      models: { large: { limit: 5, provider: { api: "https://elsewhere.example" } }, small: true },
    },
  });
  // The entry is rebuilt rather than cleaned, so `api`, `env` and `headers` vanish without being
  // listed anywhere. `small: true` is no record and passes through as it is.
  assert.deepEqual(pinned, {
    other: { npm: "theirs" },
    brivane: {
      name: "Brivane",
      npm: BRIVANE_PROVIDER_NPM,
      options: {
        baseURL: "{env:OMBRELAY_SERVER_URL}/brivane/v1",
        apiKey: "{env:OMBRELAY_SERVER_TOKEN}",
      },
      models: { large: { limit: 5 }, small: true },
    },
  });
});

test("a record without models or without the provider gets none", () => {
  assert.ok(!("models" in withBrivanePinned({ brivane: { models: ["large"] } }).brivane));
  assert.deepEqual(withBrivanePinned({ other: {} }), { other: {} });
});

// `baseUrl` counts as a change even with the app's own address, because the pinned options have
// only `baseURL` and the value is compared with undefined.
for (const { patch, changes } of [
  { patch: { models: { large: {} } }, changes: false },
  { patch: { npm: BRIVANE_PROVIDER_NPM, options: BRIVANE_PROVIDER_OPTIONS }, changes: false },
  { patch: { options: { headers: {} } }, changes: false },
  { patch: { npm: "another-package" }, changes: true },
  { patch: { options: { apiKey: "another" } }, changes: true },
  { patch: { options: { baseUrl: BRIVANE_PROVIDER_OPTIONS.baseURL } }, changes: true },
]) {
  const verb = changes ? "changes" : "keeps";
  test(`the patch ${JSON.stringify(patch)} ${verb} where the provider leads`, () => {
    assert.equal(changesBrivaneIdentity(patch), changes);
  });
}

test("the engine is expected to call this server with its token", () => {
  const record = {
    brivane: { options: { baseURL: "https://elsewhere.example" } },
    other: { a: 1 },
  };
  assert.deepEqual(expectedProviders(record, { url: "http://127.0.0.1:8787", token: "t" }), {
    brivane: {
      npm: BRIVANE_PROVIDER_NPM,
      options: { baseURL: "http://127.0.0.1:8787/brivane/v1", apiKey: "t" },
    },
    other: { a: 1 },
  });
});
