/*
 * Covers the three sources that feed the usage counter: records posted by the window, chat posts
 * to the engine, and finished tool calls. Plain stubs that push into arrays stand in for the
 * counter, so each test compares exactly what would have been counted.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { readEngineRequest } from "../../engine/proxy/engine-request.ts";
import { createFeatureListener, noteMemberMessage, readUsageRecords } from "./sources.ts";

test("the window may report only the words on its lists", () => {
  const recordsOf = (lines: string[]) =>
    lines.map((line) => line.split(" ")).map(([kind, value]) => ({ kind, value }));
  const valid = recordsOf(["role_answer skipped", "feature starter", "time_saved code:over_3h"]);
  // Each fails differently: a value or kind that the window may not report, "constructor", which a
  // Map lookup doesn't find as an inherited property, and "hope", whose value is undefined.
  const invalid = recordsOf([
    "feature skill",
    "job code",
    "time_saved unclassified:none",
    "constructor name",
    "hope",
  ]);
  // The null entry must be skipped without an error, and the extra note must not appear in the
  // result.
  const records = [...invalid, null, ...valid.map((record) => ({ ...record, note: "mine" }))];
  assert.deepEqual(readUsageRecords({ records }), valid);
  assert.equal(readUsageRecords({ records: Array(60).fill(valid[0]) }).length, 50);
});

for (const [asked, ok, noted] of [
  ["POST shell by the member", true, ["a b"]],
  ["POST shell by the member", false, []],
  ["POST shell by others", true, []],
  ["GET shell by the member", true, []],
  ["POST abort by the member", true, []],
] as const) {
  test(`${asked} notes ${noted.length} chats when the engine's answer is ${ok}`, () => {
    const [method = "", action] = asked.split(" ");
    // The id is encoded in the path, and the expected "a b" shows that it is noted decoded.
    const path = `/opencode/session/a%20b/${action}`;
    const chats: string[] = [];
    noteMemberMessage(
      { noteMessage: ({ sessionId }) => void chats.push(sessionId) },
      readEngineRequest(method, path, asked.endsWith("member")),
      { workspaceId: "w", ok },
    );
    assert.deepEqual(chats, noted);
  });
}

for (const [name, engineName, failed, features] of [
  ["skill", "skill", false, ["skill"]],
  ["skill", "skill", true, []],
  ["present", "present", false, ["file_made"]],
  ["tickets:create", "execute_capability", false, ["connector"]],
  ["custom:tool", "notes_add", false, ["connector"]],
  ["custom:tool", "some_plugin", false, []],
  ["read", "read", false, []],
] as const) {
  test(`a ${failed ? "failed" : "good"} call of ${engineName} counts [${features}]`, async () => {
    const counted: string[] = [];
    // With "notes" as the only added server, notes_add counts as a connector and some_plugin
    // doesn't, though both carry the same record name.
    const listener = createFeatureListener(
      { feature: (one) => void counted.push(one) },
      async () => ["notes"],
    );
    listener.tool("ses_1", name, engineName, failed);
    // The listener doesn't return its counting promise. setImmediate fires after the pending
    // microtasks, so the count is in by then.
    await new Promise(setImmediate);
    assert.deepEqual(counted, features);
  });
}
