/*
 * Checks the rules for names in a skill's folder: what passes for a SKILL.md, for a skill's name,
 * and for noise.
 */
import assert from "node:assert/strict";
import test from "node:test";
import { isNoise, isSkillFolderNoise, isSkillMdName, isSkillName } from "./names.ts";

test("a file is a SKILL.md under every spelling that the engine or a disk takes for one", () => {
  const spellings = [
    "SKILL.md",
    "Skill.MD",
    "skill.md. .",
    "SKILL.md:stream",
    "ＳＫＩＬＬ.md",
    "𝐒𝐊𝐈𝐋𝐋.md",
    "SKıLL.md",
    "SKILL․md",
  ];
  // `SKıLL.md` passes only by way of upper case, where the dotless ı becomes a plain I.
  for (const name of spellings) assert.equal(isSkillMdName(name), true, name);
  for (const name of ["SKILL.md.txt", "SKILL-md", "SKILL .md", "my SKILL.md", ""]) {
    assert.equal(isSkillMdName(name), false, name);
  }
});

test("a skill's name is lower-case words joined by single hyphens", () => {
  for (const name of ["a", "weekly-report", "2-go"]) assert.equal(isSkillName(name), true, name);
  // Without the `m` flag, `$` matches only at the very end, so a final line break is refused.
  for (const name of ["", "Weekly", "a_b", "a.b", "-a", "a-", "a--b", "a\n", 3]) {
    assert.equal(isSkillName(name), false, String(name));
  }
});

test("what programs leave in a folder is noise, at any depth and in exactly its spelling", () => {
  for (const path of [".git/config", "a/__pycache__/b", "a/b.pyc", "Icon\r"]) {
    assert.equal(isSkillFolderNoise(path), true, path);
  }
  for (const path of ["a.git/b", ".ds_store", ".brivane-work-bundled"]) {
    assert.equal(isSkillFolderNoise(path), false, path);
  }
  // The stamp is noise to `isNoise` alone; `isSkillFolderNoise` has just returned false for it.
  assert.equal(isNoise(".brivane-work-bundled"), true);
});
