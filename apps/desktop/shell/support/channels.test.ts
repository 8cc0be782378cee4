/*
 * Runs the support channels against a scripted network and an in-memory clipboard and file
 * manager. Each test builds its own set through `channelsWith`, calls handlers by channel name
 * with `null` for the event, then checks the returned value, the requests sent, or the order of
 * the recorded side effects.
 */
import assert from "node:assert/strict";
import { join } from "node:path";
import { test } from "node:test";
import { isTraceId } from "@ombrelay/telemetry";
import { createBrivaneApi } from "../cloud/account-api.ts";
import { getAccessToken, json, scriptedFetch } from "../cloud/testing/scripted-fetch.ts";
import { createSupportChannels } from "./channels.ts";
import { createSupportInfo } from "./support-info.ts";

type Given = {
  exportTo?(file: string): Promise<unknown>;
  storedOrgId?: string;
  memberOf?: string[];
};

function channelsWith({ exportTo = async () => {}, storedOrgId, memberOf = [] }: Given = {}) {
  const done: string[] = [];
  const orgs = memberOf.map((id) => ({ id, role: "member", name: id }));
  // With a stored organisation no membership list is scripted, because `requireOrg` then never
  // asks for one.
  const network = scriptedFetch(storedOrgId ? [] : [json(200, { orgs })]);
  let seconds = 0;
  const channels = createSupportChannels({
    api: createBrivaneApi({ getAccessToken, ...network }),
    readStoredOrgId: () => storedOrgId,
    reportContext: () => ({ appName: "App", appVersion: "1.2.3", os: "Linux" }),
    supportInfo: createSupportInfo({
      log: { exportTo },
      folder: () => "downloads",
      writeClipboard: (text) => done.push(text),
      reveal: (file) => done.push(file),
      isTraceId,
      // The clock moves on one second per reading, so a timestamp also tells how many references
      // were accepted before it.
      now: () => 1000 * seconds++,
    }),
  });
  const note = (digit: string) =>
    channels["ombrelay:support:noteReference"](null, digit.repeat(32));
  const { sent } = network;
  return {
    channels,
    note,
    done,
    sent,
    prepare: async () => channels["ombrelay:support:prepare"](null),
  };
}

test("support gets the log and the last five references, each with the time it was first shown", async () => {
  const { note, prepare, done } = channelsWith();
  const file = join("downloads", "Brivane Plenvo log.txt");
  // `splice(0)` empties the record, so the second check sees only what the second `prepare` did.
  // Without references the clipboard is left alone.
  assert.deepEqual([await prepare(), done.splice(0)], [{ references: 0 }, [file]]);
  // The 0 is kept at second 0, and 1 to 5 follow at seconds 1 to 5. The capital A is refused
  // before the clock is read, and the second 3 is a duplicate that keeps its first time. Six are
  // accepted, so the limit of five drops the 0.
  for (const digit of "0123A453") note(digit);
  const lines = [5, 4, 3, 2, 1].map((at) => `1970-01-01T00:00:0${at}.000Z  ${`${at}`.repeat(32)}`);
  assert.deepEqual([await prepare(), done], [{ references: 5 }, [lines.join("\n"), file]]);
});

test("a log that cannot be saved is an error, not half an answer", async () => {
  const { note, prepare, done } = channelsWith({
    exportTo: () => Promise.reject(Object.assign(new Error("write"), { code: "ENOSPC" })),
  });
  // A reference is noted first, so the empty record proves that the failed export also stopped the
  // clipboard.
  note("1");
  await assert.rejects(prepare(), /The disk is full/);
  assert.deepEqual(done, []);
});

for (const given of [{ storedOrgId: "a" }, { memberOf: ["a"] }]) {
  test(`a report needs no local server, with ${JSON.stringify(given)}`, async () => {
    const { channels, sent } = channelsWith(given);
    await channels["ombrelay:brivane-auth:bugReport"](null, { text: "It doesn't start." });
    assert.equal(sent.at(-1)?.headers["x-brivane-org"], "a");
  });
}

// The member belongs to two organisations and none is stored, so none can be chosen. The first and
// third rows show that an empty report and a missing report id are found before the organisation
// is looked up.
for (const [channel, args, code] of [
  ["bugReport", [{ text: " \n" }], "empty_report"],
  ["bugReport", [{ text: "It broke." }], "no_org"],
  ["bugReportAttachments", ["", []], "no_report"],
  ["bugReportAttachments", ["r", []], "no_org"],
  ["interviewStep", [{ kind: "bug" }], "no_org"],
] as const) {
  test(`${channel} of ${JSON.stringify(args)} without an organisation is "${code}"`, async () => {
    const result = await channelsWith({ memberOf: ["a", "b"] }).channels[
      `ombrelay:brivane-auth:${channel}`
    ](null, ...args);
    assert.equal(!result.ok && result.error.code, code);
  });
}
