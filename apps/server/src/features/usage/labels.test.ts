/*
 * Checks both directions of labelling: engine messages become a capped request, and the model's
 * free-form answer becomes a list of known jobs or null.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { labelRequest, memberMessages, parseJobs } from "./labels.ts";

/**
 * The provider id is nested under model and the model id lies at the top, so one message covers
 * both places that memberMessages looks in.
 */
const info = { role: "user", time: { created: 7 }, model: { providerID: "brivane" }, modelID: "m" };
const text = (words: string, more = {}) => ({ type: "text", text: words, ...more });

test("the model gets what the member typed, and of their files only the kinds", () => {
  // "notes" has no dot: lastIndexOf gives -1, the whole name is taken as the ending, and it
  // becomes "other".
  const files = ["Salaries.XLSX", "me.heic", "notes"].map((filename) => ({
    type: "file",
    filename,
  }));
  const messages = memberMessages([
    {
      info,
      parts: [text(" one "), text("a file's content", { synthetic: true }), text("two"), ...files],
    },
    { info, parts: [text("left out", { ignored: true }), text(" ")] },
    { info: { ...info, role: "assistant" }, parts: [text("the reply")] },
  ]);
  assert.deepEqual(
    messages.map(({ at, providerId, modelId }) => [at, providerId, modelId]),
    [[7, "brivane", "m"]],
  );
  assert.equal(
    labelRequest(["data", "code"], messages),
    "Jobs already counted for this chat: data, code.\n\nMessage (with files: xlsx, image, other):\none\n\ntwo",
  );
});

test("a request has the newest 20 messages, and of a long one its two ends", () => {
  // These are 21 texts, so "oldest" falls out. The 1500 characters just fit; the last text has
  // 1501, so only its dash is cut.
  const texts = [
    "oldest",
    ...Array(18).fill("short"),
    "w".repeat(1500),
    `${"s".repeat(1000)}-${"e".repeat(500)}`,
  ];
  const request = labelRequest(
    [],
    memberMessages(texts.map((words) => ({ info, parts: [text(words)] }))),
  );
  assert.match(
    request,
    /none\.(\n\nMessage:\nshort){18}\n\nMessage:\nw{1500}\n\nMessage:\ns{1000}\n\[\.\.\.\]\ne{500}$/,
  );
});

// In "} no {" the slice would run from 5 to 1, which is empty, so the result is null and not an
// empty list.
for (const [answer, jobs] of [
  ['Sure: {"jobs": ["code", "unclassified", "my words", "code", 1, "data"]}.', ["code", "data"]],
  ['{"jobs": []}', []],
  ['{"jobs": "code"}', null],
  ["} no {", null],
  ["code", null],
] as const) {
  test(`the answer ${answer} gives ${JSON.stringify(jobs)}`, () =>
    assert.deepEqual(parseJobs(answer), jobs));
}
