/*
 * Puts each hash through `parseRoute` in a test of its own. Columns that a row leaves out are
 * undefined, and the strict comparison needs the route to have those keys too, holding undefined.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { chatPath, parseRoute } from "./routes.ts";

for (const [hash, screen, projectId, chatId] of [
  ["", "start"],
  ["#/?new=1&extra=1", "start"],
  ["#/session?new=1", "session"],
  ["#/workspace/ws_1/session?new=1", "session", "ws_1"],
  [`#${chatPath({ projectId: "a/b", chatId: "c?d" })}`, "session", "a/b", "c?d"],
  ["#/workspace/ws_1/settings", "settings", "ws_1"],
  ["#//workspace/%/session/x", "session", "%", "x"],
]) {
  test(`"${hash}" leads to the ${screen} screen`, () => {
    const { query: _, ...route } = parseRoute(hash!);
    assert.deepEqual(route, { screen, projectId, chatId });
  });
}
