/*
 * Tries the reading and writing of SKILL.md on real links, folders, pipes and plain files. Both
 * functions open the path through the same check, so the first test expects one and the same
 * refusal from each. The second test follows a single file through creation, replacement and
 * partial reads. Each case gets a folder of its own, since the file name is the same throughout.
 */
import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { link, mkdir, mkdtemp, readFile, rm, stat, symlink, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import test, { after } from "node:test";
import { readSkillFile, writeSkillFile } from "./skill-file.ts";

const root = await mkdtemp(join(tmpdir(), "skill-file-"));
after(() => rm(root, { recursive: true }));

const skill = async (name: string) => {
  await mkdir(join(root, name));
  return join(root, name, "SKILL.md");
};

test("a link or anything but a file is neither read nor written through", async () => {
  const other = join(root, "other");
  await writeFile(other, "untouched");
  const symbolic = await skill("symbolic");
  await symlink(other, symbolic);
  const dangling = await skill("dangling");
  await symlink(join(root, "made"), dangling);
  const hard = await skill("hard");
  await link(other, hard);
  const folder = await skill("folder");
  await mkdir(folder);
  const cases = [
    { path: symbolic, code: "skill_file_is_link", says: /^`SKILL.md` is a symbolic link;/ },
    { path: dangling, code: "skill_file_is_link", says: /^`SKILL.md` is a symbolic link;/ },
    { path: hard, code: "skill_file_is_link", says: /^`SKILL.md` is a link to another file;/ },
    { path: folder, code: "skill_file_not_regular", says: /^`SKILL.md` is not a regular file;/ },
  ];
  if (process.platform !== "win32") {
    const pipe = await skill("pipe");
    // Opening a pipe that has no writer can block for good, so a refusal here also shows that the
    // open doesn't wait.
    execFileSync("mkfifo", [pipe]);
    cases.push({ ...cases[3]!, path: pipe });
  }
  for (const { path, code, says } of cases) {
    const refusal = { status: 422, code, message: says };
    await assert.rejects(readSkillFile(path), refusal);
    await assert.rejects(writeSkillFile(path, "new"), refusal);
  }
  // No write went through a link: the linked file keeps its text, and the target of the dangling
  // link was not created.
  assert.equal(await readFile(other, "utf8"), "untouched");
  await assert.rejects(stat(join(root, "made")), { code: "ENOENT" });
});

test("a file is written whole, keeps its permissions and is read up to a limit", async () => {
  const path = await skill("own");
  assert.equal(await writeSkillFile(path, "a long first text"), "added");
  // `mode` only takes effect when `writeFile` creates the file, so the first one has to go.
  await rm(path);
  await writeFile(path, "a long second text", { mode: 0o600 });
  assert.equal(await writeSkillFile(path, "short"), "updated");
  assert.equal(await readSkillFile(path), "short");
  assert.equal(await readSkillFile(path, 3), "sho");
  // Only the five bytes that were read may be decoded, or the rest of the 100-byte buffer would
  // follow as null characters.
  assert.equal(await readSkillFile(path, 100), "short");
  if (process.platform !== "win32") assert.equal((await stat(path)).mode & 0o777, 0o600);
  await assert.rejects(readSkillFile(join(root, "none")), { code: "ENOENT" });
});
