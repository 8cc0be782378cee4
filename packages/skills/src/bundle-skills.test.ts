/*
 * Packs small zips in memory and checks what the bundle reader makes of them: which entries become
 * a skill's files, and which code refuses the whole archive.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { makeZip, type TestEntry } from "@ombrelay/foundation/zip/testing/make-zip";
import { bundleSkills } from "./bundle-skills.ts";

test("skills are read from below the bundle's root, and a link refuses only its skill", () => {
  // The unsafe name lies outside "skills", so it is passed over and not refused. `loose.md` has no
  // skill folder around it and yields no skill.
  const read = bundleSkills(
    makeZip([
      { name: "move/bundle.json" },
      { name: "move/chats/../unsafe" },
      { name: "move/skills/a/SKILL.md", data: "text", method: 8 },
      { name: "move/skills/a/.DS_Store" },
      { name: "move/skills/loose.md" },
      { name: "move/skills/b/out", mode: 0o120777 },
    ]),
  );
  assert.ok("skills" in read);
  const [a, b, ...others] = read.skills;
  const files = [{ path: "SKILL.md", bytes: Buffer.from("text") }];
  assert.deepEqual([a, b?.link?.path, others], [{ name: "a", files, link: null }, "b/out", []]);
});

test("a bad entry refuses the whole bundle", () => {
  // 2,001 entries are within the archive's 4,000 but over the 2,000 files of one skill.
  const many = Array.from({ length: 2001 }, (_, at) => ({ name: `skills/a/${at}` }));
  for (const [code, entries] of [
    ["unsafe_path", [{ name: "skills/../x" }]],
    ["too_large", many],
    ["too_large", [{ name: "skills/a/x", size: 51 * 1024 * 1024 }]],
    ["unreadable", [{ name: "skills/a/x" }, { name: "skills/a/./x" }]],
  ] satisfies [string, TestEntry[]][]) {
    assert.partialDeepStrictEqual(bundleSkills(makeZip(entries)), { archive: { code } });
  }
});
