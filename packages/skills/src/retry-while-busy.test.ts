/*
 * Checks how often an operation that keeps failing runs for each platform and error code; the
 * rejection carries the running count, so the last one shows the total.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { retryWhileBusy } from "./retry-while-busy.ts";

test("only a busy file on Windows is tried again, four times in all", async () => {
  for (const [platform, code, expected] of [
    ["win32", "EBUSY", 4],
    ["win32", "ENOSPC", 1],
    ["linux", "EBUSY", 1],
  ] as const) {
    let tries = 0;
    const failing = () => Promise.reject({ code, tried: ++tries });
    await assert.rejects(retryWhileBusy(failing, platform, 0), { code, tried: expected });
  }
});
