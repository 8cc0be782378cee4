/*
 * Checks how `entriesOf` turns messages into pairs of role and content, and what stands in for a
 * missing text, a missing role or an empty list.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { entriesOf } from "./messages.ts";

test("a message shows its text, or all its parts when it has none", () => {
  // Left out beside text, but shown as JSON when alone.
  const call = { type: "tool", tool: "read" };
  const text = (words: string) => ({ type: "text", text: words });
  assert.deepEqual(
    entriesOf([
      { info: { role: "user" }, parts: [text("Read it."), call, text("Please.")] },
      { parts: [call] },
    ]),
    [
      { role: "user", content: "Read it.\nPlease." },
      { role: "message", content: JSON.stringify([call], null, 2) },
    ],
  );
  assert.deepEqual(entriesOf([]), [{ role: "system", content: "No messages yet." }]);
});
