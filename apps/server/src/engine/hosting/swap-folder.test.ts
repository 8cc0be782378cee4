/*
 * Runs the folder swap on real temporary folders, first with a move that fails partway and then
 * with the default one. The second swap reuses what the first left behind, so it also shows that
 * the new files went back to their own folder.
 */
import assert from "node:assert/strict";
import { mkdir, mkdtemp, readdir, rename, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { putInPlace } from "./swap-folder.ts";

test("a swap that fails in the middle is undone", async (t) => {
  const root = await mkdtemp(join(tmpdir(), "swap-folder-"));
  t.after(() => rm(root, { recursive: true }));
  const folder = join(root, "engine");
  const next = `${folder}.next`;
  for (const path of [folder, next]) await mkdir(path);
  const before = ["AGENTS.md", "package.json", "themes"];
  for (const name of before) await writeFile(join(folder, name), "");
  for (const name of ["commands", "skills"]) await writeFile(join(next, name), "");

  let moves = 0;
  const refused = new Error("The disk is gone.");
  const failing = async (from: string, to: string) => {
    moves += 1;
    // package.json stays put, so the moves are two out (AGENTS.md, themes) and two in (commands,
    // skills). The fourth fails with three made; the undoing calls are numbers five to seven and
    // go through.
    if (moves === 4) throw refused;
    await rename(from, to);
  };
  await assert.rejects(putInPlace(next, folder, failing), refused);
  assert.deepEqual((await readdir(folder)).sort(), before);

  await putInPlace(next, folder);
  assert.deepEqual((await readdir(folder)).sort(), ["commands", "package.json", "skills"]);
  assert.deepEqual(await readdir(root), ["engine", "engine.next"]);
});
