/*
 * Drives the event store with a mocked clock, since both the merging of changes and the first
 * cursor come from Date.now(). Keeping a cursor and passing it back to list imitates a window that
 * polls.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { buildConfigTrigger, createReloadEventStore } from "./reload-events.ts";

test("changes in quick succession are one event, which a window that polled in between hears again", (t) => {
  t.mock.timers.enable({ apis: ["Date"], now: 1_000_000 });
  const store = createReloadEventStore();
  const heard = (since?: number) => store.list("ws_1", since).map(({ trigger }) => trigger.name);
  const changeSkill = (name: string) =>
    store.recordDebounced("ws_1", "skills", { type: "skill", name, action: "updated" });

  changeSkill("a");
  const polled = store.cursor();
  t.mock.timers.tick(750);
  // Exactly 750 ms still merges, so "b" replaces "a" under a higher seq, above the cursor polled
  // in between.
  changeSkill("b");
  assert.deepEqual(heard(), ["b"]);
  assert.deepEqual(heard(polled), ["b"]);
  assert.deepEqual(heard(store.cursor()), []);

  store.recordDebounced("ws_1", "mcp", { type: "mcp", name: "c", action: "added" });
  store.recordDebounced("ws_2", "skills", { type: "skill", name: "d", action: "added" });
  t.mock.timers.tick(751);
  // This is 751 ms after "b", one too many to merge.
  changeSkill("e");
  assert.deepEqual(heard(), ["b", "c", "e"]);
  // NaN counts as no cursor; compared directly, seq > NaN would be false for each event.
  assert.deepEqual(heard(Number("abc")), ["b", "c", "e"]);
});

test("a window that outlives a restart of the server misses no event", (t) => {
  t.mock.timers.enable({ apis: ["Date"], now: 1_000_000 });
  const before = createReloadEventStore();
  const trigger = { type: "mcp", action: "added" } as const;
  before.recordDebounced("ws_1", "mcp", trigger);
  t.mock.timers.tick(1000);
  // The earlier cursor stands at 1,000,001 and this store starts at 1,001,000, so its first event,
  // 1,001,001, is news to the old window.
  const after = createReloadEventStore();
  after.recordDebounced("ws_1", "mcp", trigger);
  assert.equal(after.list("ws_1", before.cursor()).length, 1);
});

for (const { path, name } of [
  { path: "C:\\Users\\m\\opencode.jsonc", name: "opencode.jsonc" },
  { path: "/home/m/site/", name: "site" },
  { path: "", name: "opencode.json" },
]) {
  test(`a change of "${path}" is told as one of ${name}`, () => {
    assert.deepEqual(buildConfigTrigger(path), { type: "config", name, action: "updated", path });
  });
}
