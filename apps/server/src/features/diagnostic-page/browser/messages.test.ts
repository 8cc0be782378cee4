/*
 * Checks which content and role entriesOf picks for each kind of message, and its single entry for
 * an empty list.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { entriesOf } from "./messages.ts";

test("a message shows its text and what it failed with, or all its parts when it has neither", () => {
  const call = { type: "tool", tool: "read" };
  const text = (words: string) => ({ type: "text", text: words });
  // The tool call is dropped beside text but dumped as JSON when alone. A message without info
  // gets the role "message".
  assert.deepEqual(
    entriesOf([
      { info: { role: "user" }, parts: [text("Read it."), call, text("Please.")] },
      { parts: [call] },
      { info: { role: "assistant", error: { name: "Error", data: { message: "Sign in." } } } },
    ]),
    [
      { role: "user", content: "Read it.\nPlease." },
      { role: "message", content: JSON.stringify([call], null, 2) },
      { role: "assistant", content: "Sign in." },
    ],
  );
  assert.deepEqual(entriesOf([]), [{ role: "system", content: "No messages yet." }]);
});
