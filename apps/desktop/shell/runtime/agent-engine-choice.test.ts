/*
 * Checks that the stored choice of engine survives a new store on the same folder, and that
 * whatever isn't exactly `true`, passed or stored, counts as no.
 */
import assert from "node:assert/strict";
import { mkdtemp, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { AGENT_ENGINE_FILE, createAgentEngineStore } from "./agent-engine-choice.ts";

test("the organisation's choice is kept, and only a clear yes chooses the harness", async (t) => {
  const userDataPath = await mkdtemp(join(tmpdir(), "engine-choice-"));
  t.after(() => rm(userDataPath, { recursive: true }));
  const file = join(userDataPath, AGENT_ENGINE_FILE);
  const { harness, setHarness } = createAgentEngineStore({ userDataPath });
  assert.equal(harness(), false);
  // "yes" counts as no, which is already the answer without a file, so nothing is written.
  assert.equal(setHarness("yes"), false);
  await assert.rejects(readFile(file), { code: "ENOENT" });

  assert.equal(setHarness(true), true);
  assert.equal(await readFile(file, "utf8"), '{"plenvoHarness":true}\n');
  assert.equal(createAgentEngineStore({ userDataPath }).harness(), true);
  assert.equal(setHarness(true), false);
  // 1 counts as no too, but here it replaces a stored yes, hence a change.
  assert.equal(setHarness(1), true);
  assert.equal(harness(), false);

  for (const text of ['{"plenvoHarness":"true"}', "null", "{"]) {
    await writeFile(file, text);
    assert.equal(harness(), false, text);
  }
  // The folder given is a file, so the write beneath it must fail, and the caller must hear of it.
  const nowhere = createAgentEngineStore({ userDataPath: file });
  assert.throws(() => nowhere.setHarness(true));
});
