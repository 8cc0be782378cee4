/*
 * Checks the life of a read token against a clock that the test sets by hand: it works once, stops
 * working at thirty seconds, and is pushed out when one chat or the whole store holds too many.
 * Each test makes a store of its own, so no tokens carry over.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { createReadTokens, MAX_LIVE, MAX_LIVE_PER_SESSION } from "./read-tokens.ts";

const UNKNOWN = { ok: false, reason: "unknown" };

test("a token opens its artifact once, and for thirty seconds", () => {
  let now = 0;
  const tokens = createReadTokens(() => now);
  const [first, second] = ["a", "b"].map((id) => tokens.mintReadToken({ id, sessionID: "chat" }));
  now = 29_999;
  assert.deepEqual(tokens.takeReadToken(first!), { ok: true, id: "a" });
  assert.deepEqual(tokens.takeReadToken(first!), UNKNOWN);
  now = 30_000;
  assert.deepEqual(tokens.takeReadToken(second!), { ok: false, reason: "expired" });
});

// A new chat for each token keeps the lower limit per chat from evicting before the total is
// reached.
for (const [whose, limit, chatOf] of [
  ["one chat's", MAX_LIVE_PER_SESSION, () => "chat"],
  ["all", MAX_LIVE, (at: number) => `chat ${at}`],
] as const) {
  test(`the oldest of ${whose} tokens makes room for one too many`, () => {
    const tokens = createReadTokens();
    const [oldest, next] = Array.from({ length: limit + 1 }, (_, at) =>
      tokens.mintReadToken({ id: "a", sessionID: chatOf(at) }),
    );
    assert.deepEqual(tokens.takeReadToken(oldest!), UNKNOWN);
    assert.equal(tokens.takeReadToken(next!).ok, true);
  });
}
