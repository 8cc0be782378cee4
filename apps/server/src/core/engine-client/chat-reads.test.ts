import assert from "node:assert/strict";
import { test } from "node:test";
import { listSessionsWithout } from "./chat-reads.ts";
import type { ChatListQuery, EngineClient } from "./client.ts";

// Each letter is a chat; capitals are hidden.
for (const [all, limit, asked, listed] of [
  ["aBcDe", undefined, undefined, "ace"],
  ["aBcdef", 3, 4, "acd"],
  ["aBC", 3, 5, "a"],
  // A full list tells the window that there may be more.
  ["ABCDEfGh", 3, 6, "fAB"],
] as const) {
  test(`${all} with limit ${limit} is listed as ${listed}`, async () => {
    async function list(query: ChatListQuery) {
      assert.equal(query.limit, asked);
      return { data: Buffer.from(JSON.stringify([...all.slice(0, asked)].map((id) => ({ id })))) };
    }
    const client = { session: { list } } as unknown as EngineClient;
    const bytes = await listSessionsWithout(client, { limit }, new Set(all.match(/[A-Z]/g)));
    const chats: { id: string }[] = JSON.parse(new TextDecoder().decode(bytes));
    assert.equal(chats.map(({ id }) => id).join(""), listed);
  });
}
