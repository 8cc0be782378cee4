/*
 * Checks two functions that edit the engine's JSON bytes: one drops hidden chats from a list, the
 * other cuts file contents out of messages. A stub takes the place of the engine's list, and the
 * results are parsed again before they are compared.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { ChatListQuery } from "../config/server-config.ts";
import { listSessionsWithout, withoutFileContents } from "./chat-reads.ts";

// Each letter is a chat; capitals are hidden.
for (const [all, limit, asked, listed, atEnd] of [
  ["aBcDe", undefined, undefined, "ace", 0],
  ["aBcdef", 3, 4, "acd", 0],
  ["aBC", 3, 5, "a", 0],
  // A full list tells the window that there may be more.
  ["ABCDEfGh", 3, 6, "fAB", 2],
] as const) {
  test(`${all} with limit ${limit} is listed as ${listed}`, async () => {
    async function list(query: ChatListQuery) {
      // With "ABCDEfGh" and limit 3, six chats are hidden, so 3 + min(6, 3) = 6 are asked for.
      assert.equal(query.limit, asked);
      return Buffer.from(JSON.stringify([...all.slice(0, asked)].map((id) => ({ id }))));
    }
    const hidden = new Set(all.match(/[A-Z]/g));
    const { items, hiddenAtEnd } = await listSessionsWithout(hidden, { limit }, list);
    const chats: { id: string }[] = JSON.parse(new TextDecoder().decode(items));
    assert.equal(hiddenAtEnd, atEnd);
    assert.equal(chats.map(({ id }) => id).join(""), listed);
  });
}

test("messages without their files' contents are otherwise the same", () => {
  const messages = (content: string) => [
    { parts: [{ url: `data:application/pdf;base64,${content}` }, { text: "Hello" }] },
    { parts: [{ text: `<img src="data:image/png;base64,${content}" alt="Tea">` }] },
    { parts: [{ text: `C:\\;base64,${content}\\` }, { text: ";base64," }] },
  ];
  // Content ends at a quote or a backslash, which JSON puts before the quote inside the img tag.
  const json = withoutFileContents(Buffer.from(JSON.stringify(messages("QUJD/+8="))));
  assert.deepEqual(JSON.parse(json.toString()), messages(""));
});
