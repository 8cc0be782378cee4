/*
 * Walks one registry through its life: before any engine has begun, under a first engine, and
 * after a second has replaced it.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { createEngineInstances } from "./instances.ts";

const project = (path: string, rest = {}) => ({
  ...{ id: path, name: path, path, preset: "", workspaceType: "local" },
  ...rest,
});

test("a project has an instance from its first request until the next engine", () => {
  const instances = createEngineInstances();
  // Others may use an engine that the server didn't start.
  assert.equal(instances.has(project("/garden")), true);

  instances.begin("http://127.0.0.1:1", "/garden");
  // A path under "/global/" isn't about a folder, so this leaves "/diary" out.
  instances.note("/global/event", "/diary");
  assert.deepEqual(
    ["/garden", "/diary"].map((path) => instances.has(project(path))),
    [true, false],
  );
  // The same address as the running engine's counts as ours, so the noted folder decides.
  instances.note("/session", "/diary");
  assert.equal(instances.has(project("/diary", { baseUrl: "http://127.0.0.1:1" })), true);

  instances.begin("http://127.0.0.1:2", "/garden");
  // The second `begin` emptied the set.
  assert.equal(instances.has(project("/diary")), false);
  assert.equal(instances.has(project("/diary", { baseUrl: "http://127.0.0.1:3" })), true);
  assert.equal(instances.has(project("/diary", { workspaceType: "remote" })), true);
});
