/*
 * Runs markFromInternet for three platforms with a recorder in place of the real writers, so each
 * mark can be checked on any system.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { markFromInternet } from "./internet-mark.ts";

test("each system gets the mark of a download, and a failure is returned", async (t) => {
  // The 999 ms must be dropped: 1,700,000,000 whole seconds are 6553f100 in hex, as expected
  // below.
  t.mock.timers.enable({ apis: ["Date"], now: 1_700_000_000_999 });
  const calls: string[] = [];
  const note = async (...args: unknown[]) => calls.push(args.flat().join(" "));
  const mark = (platform: NodeJS.Platform, write = note) =>
    markFromInternet("/in/a.exe", { platform, runXattr: write, writeStream: write });

  // Linux must write nothing, or calls[0] would not be the darwin call.
  assert.deepEqual(await mark("linux"), { marked: false, reason: "unsupported_platform" });
  assert.deepEqual(
    [await mark("darwin"), await mark("win32")],
    [{ marked: true }, { marked: true }],
  );
  assert.match(
    calls[0] ?? "",
    /^-w com\.apple\.quarantine 0083;6553f100;Plenvo;[0-9A-F-]{36} \/in\/a\.exe$/,
  );
  assert.equal(calls[1], "/in/a.exe:Zone.Identifier [ZoneTransfer]\r\nZoneId=3\r\n");
  assert.deepEqual(await mark("win32", () => Promise.reject(new Error("no streams"))), {
    marked: false,
    reason: "failed",
    message: "no streams",
  });
});
