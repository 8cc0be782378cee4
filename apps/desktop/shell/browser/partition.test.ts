/*
 * Checks the rewritten user agent and the clearing of a stored partition, using plain objects in
 * place of an Electron session.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { clearPartition, presentPanelAsChrome } from "./partition.ts";

test("sites see neither the app nor its runtime in the user agent", () => {
  const start = "Mozilla/5.0 (X11) AppleWebKit/537.36 (KHTML, like Gecko) ";
  let agent = `${start}Plenvo/1.0 Chrome/156.0.7.1 Electron/45.8.2 Safari/537.36`;
  presentPanelAsChrome({ getUserAgent: () => agent, setUserAgent: (value) => (agent = value) });
  assert.equal(agent, `${start}Chrome/156.0.0.0 Safari/537.36`);
});

test("a cache that can't be cleared is reported, but leaves no sign-in behind", async (t) => {
  const clearAuthCache = t.mock.fn(async () => {});
  const clearCache = () => Promise.reject(new Error("busy"));
  await assert.rejects(
    clearPartition({ clearStorageData: async () => {}, clearCache, clearAuthCache }),
    /busy/,
  );
  // The sign-ins are cleared in the step after the failing cache, so one call proves that the loop
  // went on.
  assert.equal(clearAuthCache.mock.callCount(), 1);
});
