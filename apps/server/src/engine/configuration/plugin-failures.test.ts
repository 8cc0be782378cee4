/*
 * Checks how a failed plugin install is read from the engine's event stream and how long it is
 * remembered. A recording engine on a local port holds the streams open, so that the tests decide
 * when an event arrives or that none does.
 */
import assert from "node:assert/strict";
import type { ServerResponse } from "node:http";
import { test } from "node:test";
import type { ServerConfig } from "../../core/config/server-config.ts";
import { startRecordingEngine } from "../../core/engine-client/testing/recording-engine.ts";
import {
  clearPluginInstallFailures,
  pluginInstallFailures,
  readPluginFailure,
  watchPluginInstallFailures,
} from "./plugin-failures.ts";

const event = (message: unknown, type = "session.error") =>
  JSON.stringify({ payload: { type, properties: { error: { data: { message } } } } });

for (const [message, failure] of [
  ["Failed to install plugin tool@1: not\nfound", { name: "tool", reason: "not\nfound" }],
  ["Failed to install plugin @team/tool@^2: no", { name: "@team/tool", reason: "no" }],
  ["Failed to install plugin tool: no", undefined],
  [{ text: "Failed to install plugin tool@1: no" }, undefined],
] as const) {
  test(`${JSON.stringify(message)} names ${failure?.name ?? "no plugin"}`, () => {
    assert.deepEqual(readPluginFailure(event(message)), failure);
    assert.equal(readPluginFailure(event(message, "session.idle")), undefined);
  });
}

test("what an engine can't download is known until the list changes or another engine starts", async (t) => {
  const config = {} as ServerConfig;
  const streams: ServerResponse[] = [];
  const { baseUrl: url, asked } = await startRecordingEngine(t, {
    "GET /global/event": (response: ServerResponse) => {
      // Without the flush, Node would hold the headers back until the first write, and `watch`
      // would have no response to go on.
      response.writeHead(200, { "content-type": "text/event-stream" }).flushHeaders();
      streams.push(response);
    },
  });
  const engine = { url, username: "app", password: "secret" };
  const watch = () => watchPluginInstallFailures(config, engine, { waitMs: 60_000 });
  await watch();
  assert.equal(asked[0]?.headers.authorization, `Basic ${btoa("app:secret")}`);

  const fail = async (name: string) => {
    streams.at(-1)?.write(`data: ${event(`Failed to install plugin ${name}@1: offline`)}\n\n`);
    // The event arrives over a real connection, so the loop yields until the watcher has recorded
    // it.
    while (!pluginInstallFailures(config)[name]) await new Promise(setImmediate);
  };
  await fail("first");
  clearPluginInstallFailures(config);
  // Clearing the list doesn't end the watch: this failure comes in over the same stream.
  await fail("second");
  assert.deepEqual(pluginInstallFailures(config), { second: "offline" });

  // Watching again stands for another engine's start, which empties the list.
  await watch();
  assert.deepEqual(pluginInstallFailures(config), {});
});

test("a silent engine holds up neither its start nor a stop", async (t) => {
  const { baseUrl: url } = await startRecordingEngine(t, { "GET /global/event": () => {} });
  const engine = { url, username: "app", password: "secret" };
  const watch = (options: { signal?: AbortSignal; waitMs: number }) =>
    watchPluginInstallFailures({} as ServerConfig, engine, options);
  await watch({ waitMs: 1 });

  const stopping = new AbortController();
  // With a wait of a minute, only the abort can end this call soon.
  const stopped = watch({ signal: stopping.signal, waitMs: 60_000 });
  stopping.abort();
  await stopped;
});
