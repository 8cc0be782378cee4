/*
 * Tries the walks on real files and links below one temporary folder that the tests share. Each
 * test writes in a place of its own, and the second one needs the skills folder to be missing when
 * it starts, so nothing before it may write there.
 */
import assert from "node:assert/strict";
import { mkdtemp, realpath, rm, symlink } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import test, { after } from "node:test";
import { findSkillFiles } from "@ombrelay/skills/skill-folders";
import { rootsBelow, write } from "./testing/skill-folders.ts";
import { contentSkillFolders, mayRunAsCode } from "./walks.ts";

/**
 * The temporary folder may itself lie behind a link, as on macOS. Its real path is used so that
 * the expected paths equal the ones that following a link gives.
 */
const base = await realpath(await mkdtemp(join(tmpdir(), "skill-walks-")));
after(() => rm(base, { recursive: true }));
const roots = rootsBelow(base);
const { skills } = roots.content;

test("every SKILL.md below a folder is found, but none behind a link or in dependencies", async () => {
  const folder = join(base, "tree");
  const found = [await write(join(folder, "SKILL.md")), await write(join(folder, "a/b/SKILL.md"))];
  await write(join(folder, "node_modules/x/SKILL.md"));
  // This walk wants the name in capitals, whereas `mayRunAsCode` below also takes "Skill.MD".
  await write(join(folder, "c/skill.md"));
  await symlink(found[0]!, join(folder, "c", "SKILL.md"));
  // If this link were followed, the skill in a/b would be found a second time as d/b.
  await symlink(join(folder, "a"), join(folder, "d"));
  assert.deepEqual((await findSkillFiles(folder)).sort(), found.sort());
  assert.deepEqual(await findSkillFiles(join(base, "none")), []);
});

test("the engine is given skill folders, and links only where they lead to a skill", async () => {
  // A folder that doesn't exist yet gives two empty lists, not the nameless entry that stands for
  // an unreadable one.
  assert.deepEqual(await contentSkillFolders(roots), { folders: [], refused: [] });
  await write(join(skills, "own", "SKILL.md"));
  await write(join(skills, "file"));
  const elsewhere = dirname(await write(join(base, "elsewhere", "SKILL.md")));
  await symlink(elsewhere, join(skills, "link"));
  await symlink(join(skills, "own"), join(skills, "self"));
  const { folders, refused } = await contentSkillFolders(roots);
  // Maps are compared without regard to order, so the order in which the disk lists the entries
  // doesn't matter.
  assert.deepEqual(
    new Map(folders.map(({ name, source }) => [name, source])),
    new Map([
      ["own", join(skills, "own")],
      ["link", elsewhere],
    ]),
  );
  assert.deepEqual(refused, [{ name: "self", refused: "own" }]);
});

// The 5000 spaces go past the 4096 bytes that are read, so that line counts as one with text. A
// lone "\r" doesn't end the first line, and dashes further down don't open front matter.
test("a SKILL.md whose dashes name a language is kept from the engine", async () => {
  for (const { name = "SKILL.md", text, isKept } of [
    { text: "---js\nname: x\n---\n", isKept: true },
    { text: "\uFEFF---  js\r\n", isKept: true },
    { text: "---\rjs\nname: x\n", isKept: true },
    { text: `---${" ".repeat(5000)}js\n`, isKept: true },
    { name: "Skill.MD", text: "---js\n", isKept: true },
    { name: "notes.md", text: "---js\n", isKept: false },
    { text: "--- \t\r\nname: x\n---\n", isKept: false },
    { text: "# Title\n---js\n", isKept: false },
    { text: "", isKept: false },
  ]) {
    const path = await write(join(base, "opening", name), text);
    assert.equal(await mayRunAsCode(path), isKept, JSON.stringify(text.slice(0, 20)));
    await rm(path);
  }
});
