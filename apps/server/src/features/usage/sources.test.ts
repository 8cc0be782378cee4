import assert from "node:assert/strict";
import { test } from "node:test";
import { createFeatureListener, noteMemberMessage, readUsageRecords } from "./sources.ts";

test("the window may report only the words on its lists", () => {
  const recordsOf = (lines: string[]) =>
    lines.map((line) => line.split(" ")).map(([kind, value]) => ({ kind, value }));
  const valid = recordsOf(["role_answer skipped", "feature starter", "time_saved code:over_3h"]);
  const invalid = recordsOf([
    "feature skill",
    "job code",
    "time_saved unclassified:none",
    "constructor name",
    "hope",
  ]);
  const records = [...invalid, null, ...valid.map((record) => ({ ...record, note: "mine" }))];
  assert.deepEqual(readUsageRecords({ records }), valid);
  assert.equal(readUsageRecords({ records: Array(60).fill(valid[0]) }).length, 50);
});

for (const [change, noted] of [
  [{}, ["a b"]],
  [{ member: false }, []],
  [{ ok: false }, []],
  [{ method: "GET" }, []],
  [{ path: "/session/a/abort" }, []],
] as const) {
  test(`a shell line with ${JSON.stringify(change)} notes ${noted.length} chats`, () => {
    const chats: string[] = [];
    const request = {
      method: "POST",
      path: "/session/a%20b/shell",
      member: true,
      ok: true,
      workspaceId: "w",
    };
    noteMemberMessage(
      { noteMessage: ({ sessionId }) => void chats.push(sessionId) },
      { ...request, ...change },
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
    const listener = createFeatureListener(
      { feature: (one) => void counted.push(one) },
      async () => ["notes"],
    );
    listener.tool("ses_1", name, engineName, failed);
    await new Promise(setImmediate);
    assert.deepEqual(counted, features);
  });
}
