import assert from "node:assert/strict";
import { test } from "node:test";
import { serverRoots } from "@ombrelay/foundation/layout/folder-layout";
import { recordSkillsLeftOut } from "../agent/skills/names.ts";
import { startRecordingEngine } from "../core/engine-client/testing/recording-engine.ts";
import { runProjectServer } from "./testing/project-server.ts";

test("the list has what the engine loaded, and asks for a reload when that is out of date", async (t) => {
  const skill = { name: "letters", description: "Writes them", location: "<built-in>" };
  const engine = await startRecordingEngine(t, { "GET /skill": [skill], "GET /config": {} });
  const { config, read, left } = await runProjectServer(t, {
    options: { opencodeBaseUrl: engine.baseUrl },
  });
  const { name, description } = skill;
  const { body } = await read("GET skills");
  assert.partialDeepStrictEqual(body, { items: [{ name, description }], engine: true });
  assert.deepEqual(await left(), [undefined]);

  const { configRoot } = serverRoots({ configPath: config.configPath }).engine;
  recordSkillsLeftOut(configRoot, ["a skill that gave way to one of the organisation's"]);
  await read("GET skills");
  assert.deepEqual(await left(), [undefined, { type: "skill", action: "updated" }]);

  engine.stop();
  assert.deepEqual((await read("GET skills")).body, {
    items: [],
    engine: true,
    engineReady: false,
  });
});
