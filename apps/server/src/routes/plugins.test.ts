import assert from "node:assert/strict";
import type { ServerResponse } from "node:http";
import { test } from "node:test";
import { startRecordingEngine } from "../core/engine-client/testing/recording-engine.ts";
import {
  pluginInstallFailures,
  watchPluginInstallFailures,
} from "../engine/configuration/plugin-failures.ts";
import { runProjectServer } from "./testing/project-server.ts";

test("a plugin is listed once whatever its version, until it is removed", async (t) => {
  const { config, read, write, left } = await runProjectServer(t);
  const message = "Failed to install plugin @team/tool@1: offline";
  const error = { type: "session.error", properties: { error: { data: { message } } } };
  // The response is written to but not ended, so the stream stays open as an engine's would.
  const { baseUrl: url } = await startRecordingEngine(t, {
    "GET /global/event": (response: ServerResponse) =>
      response.write(`data: ${JSON.stringify({ payload: error })}\n\n`),
  });
  const specs = ({ body }: { body: Record<string, unknown> }) =>
    (body["items"] as { spec: string }[]).map(({ spec }) => spec);

  const added = await write("POST plugins", { spec: "@team/tool@1" });
  assert.deepEqual(specs(added), ["@team/tool@1"]);
  const plugin = { type: "plugin", name: "@team/tool" };
  assert.deepEqual(await left(), ["Added @team/tool@1", { ...plugin, action: "added" }]);

  await watchPluginInstallFailures(config, { url, username: "", password: "" });
  // The failure arrives over the stream at some later turn of the event loop, so the loop yields
  // until it is known.
  while (!pluginInstallFailures(config)["@team/tool"]) await new Promise(setImmediate);
  // The name is already listed, so version 1 stays. The write leaves an audit summary but no
  // reload event, and the failure remains.
  const again = await write("POST plugins", { spec: "@team/tool@2" });
  assert.deepEqual(specs(again), ["@team/tool@1"]);
  assert.deepEqual(await left(), ["Added @team/tool@2"]);
  const { body: listed } = await read("GET plugins");
  assert.deepEqual(listed["downloadFailures"], { "@team/tool": "offline" });

  // The scoped name is encoded because its slash would otherwise split the path.
  const removed = await write("DELETE plugins/%40team%2Ftool");
  assert.deepEqual(specs(removed), []);
  assert.deepEqual(await left(), ["Removed @team/tool", { ...plugin, action: "removed" }]);
  assert.deepEqual((await read("GET plugins")).body["downloadFailures"], {});

  const blank = await write("POST plugins", { spec: " " });
  assert.deepEqual([blank.status, blank.body["code"]], [400, "invalid_plugin_spec"]);
});
