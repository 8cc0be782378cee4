/*
 * Exercises the reading and writing of the engine's configuration on real temporary folders. The
 * cases cover which of the two file names is used, which scopes are refused, and what happens when
 * the drive gives no answer. Each test builds its own commands, so no state passes between them.
 */
import assert from "node:assert/strict";
import { readdir } from "node:fs/promises";
import { join } from "node:path";
import { test } from "node:test";
import { NoAnswer } from "@ombrelay/foundation/files/patient-looks";
import { silenceDrive } from "@ombrelay/foundation/testing/silent-drive";
import { temporaryFolder } from "@ombrelay/foundation/testing/temporary-folder";
import { createEngineConfigCommands } from "./engine-config.ts";

for (const { present, chosen } of [
  { present: [], chosen: "opencode.jsonc" },
  { present: ["opencode.json"], chosen: "opencode.json" },
  { present: ["opencode.json", "opencode.jsonc"], chosen: "opencode.jsonc" },
]) {
  test(`among [${present}], ${chosen} is read and written`, async (t) => {
    const files = Object.fromEntries(present.map((name) => [`content/${name}`, "{}"]));
    const configDir = join(await temporaryFolder(t, files), "content");
    const commands = createEngineConfigCommands({ platform: process.platform, configDir });
    const path = join(configDir, chosen);
    assert.equal((await commands.readOpencodeConfig(null, "global")).exists, present.length > 0);
    // The blanks around the scope are ignored, while the one that starts the content must reach
    // the file, as the read below confirms.
    const { stdout } = await commands.writeOpencodeConfig(null, " global ", "", " // mine");
    assert.equal(stdout, `Wrote ${path}`);
    // Reads the same folder through the project scope, which takes the folder from the argument
    // instead of `configDir`, and must arrive at the same file.
    const read = await commands.readOpencodeConfig(null, "project", configDir);
    assert.deepEqual(read, { path, exists: true, content: " // mine" });
  });
}

test("nothing is written into a project, and an unclear scope fails", async (t) => {
  const folder = await temporaryFolder(t);
  const commands = createEngineConfigCommands({ platform: process.platform, configDir: folder });
  // The refusal comes back as a result, whereas the unclear scopes below reject.
  const { ok, stderr } = await commands.writeOpencodeConfig(null, "project", folder, "{}");
  assert.deepEqual([ok, stderr], [false, "Brivane Plenvo writes nothing into project folders."]);
  await assert.rejects(async () => commands.writeOpencodeConfig(null, "all"), /scope must be/);
  await assert.rejects(async () => commands.readOpencodeConfig(null, "project"), /projectDir is/);
  // The folder served as both project and `configDir`, so its being empty rules out a stray write
  // to either.
  assert.deepEqual(await readdir(folder), []);
});

test("the configuration of a project on a silent drive fails at once, and freezes nothing", async (t) => {
  const folder = await temporaryFolder(t, { "opencode.json": "{}" });
  const commands = createEngineConfigCommands({ platform: process.platform, configDir: folder });
  // `using` ends the silence when the test's scope is left, even if an assertion fails.
  using drive = silenceDrive(folder);
  await assert.rejects(async () => commands.readOpencodeConfig(null, "project", folder), NoAnswer);
  // One held entry: the command gave up at its first look and did not go on to ask for either file
  // name.
  assert.equal(drive.held.length, 1);
});
