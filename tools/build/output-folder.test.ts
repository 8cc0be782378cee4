import assert from "node:assert/strict";
import { readdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { test } from "node:test";
import { makeFolder } from "../bench/processes.ts";
import { replaceBuild } from "./output-folder.ts";

/**
 * The name "no/such/folder" makes the second write fail, after the first file is already there.
 */
const buildWith = (name: string) => async (folder: string) => {
  for (const file of ["ombrelay-server.mjs", name]) await writeFile(join(folder, file), "");
};

test("two builds at once leave one whole build, and a failed one leaves that alone", async () => {
  await using folder = await makeFolder();
  const out = join(folder.path, "out");
  await Promise.all([replaceBuild(out, buildWith("a")), replaceBuild(out, buildWith("b"))]);
  await assert.rejects(replaceBuild(out, buildWith("no/such/folder")));
  // Either build may win, but "a" and "b" together would mean mixed files.
  assert.match((await readdir(out)).sort().join(), /^[ab],ombrelay-server\.mjs$/);
  // The listing includes dotted names, so a leftover scratch folder would show up.
  assert.deepEqual(await readdir(folder.path), ["out"]);
});

test("a folder with other files is never replaced", async () => {
  await using folder = await makeFolder();
  await writeFile(join(folder.path, "thesis.txt"), "");
  await assert.rejects(replaceBuild(folder.path, buildWith("a")), /other than a build/);
  assert.deepEqual(await readdir(folder.path), ["thesis.txt"]);
});
