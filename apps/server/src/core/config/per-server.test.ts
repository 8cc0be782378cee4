/*
 * Checks when values kept per configuration object are dropped: one test stops a running server,
 * the other calls an earlier start's stop function after a second start.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { runServer } from "../../testing/running-server.ts";
import { beginServerState, perServer } from "./per-server.ts";
import type { ServerConfig } from "./server-config.ts";

test("a server's values go at its stop, and those of another server stay", async (t) => {
  const ended: string[] = [];
  const name = perServer<string>((value) => void ended.push(value));
  const { config, stop } = await runServer(t);
  // Values are keyed by the object itself, so an empty one can stand for another server.
  const other = {} as ServerConfig;
  name.getOrCreate(config, () => "first");
  name.getOrCreate(config, () => "ignored");
  name.set(other, "other");
  await stop();
  assert.deepEqual([name.get(config), name.get(other), ended], [undefined, "other", ["first"]]);
});

test("a late stop leaves the values of the next start on the same configuration", () => {
  const name = perServer<string>();
  const config = {} as ServerConfig;
  const stopFirst = beginServerState(config);
  beginServerState(config);
  name.set(config, "second");
  // The second start replaced the stored symbol, so this call returns before any cleanup.
  stopFirst();
  assert.equal(name.get(config), "second");
});
