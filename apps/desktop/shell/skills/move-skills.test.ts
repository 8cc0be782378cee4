/*
 * Runs the move commands against a temporary desk, from base64 bundle to files on disk. The first
 * test checks a bundle, then brings in the first three results using the fingerprints from that
 * check, so the later steps depend on the earlier ones. The second makes writing fail and expects
 * the whole check to reject.
 */
import assert from "node:assert/strict";
import disk from "node:fs/promises";
import { syncBuiltinESMExports } from "node:module";
import { test } from "node:test";
import { makeZip } from "@ombrelay/foundation/zip/testing/make-zip";
import { createMoveSkillCommands } from "./move-commands.ts";
import { filesBelow, put, skillMd, skillsDesk } from "./testing/skills-desk.ts";

/**
 * The mode 0o120777 marks the entry as a symbolic link, with its data as the target. Each bundle
 * therefore holds one skill, `linked`, that must be refused.
 */
const bundleOf = (files: Record<string, string>) =>
  makeZip([
    { name: "export/bundle.json", data: "{}" },
    { name: "export/skills/linked/secret", data: "/etc/passwd", mode: 0o120777 },
    ...Object.entries(files).map(([path, data]) => ({ name: `export/skills/${path}`, data })),
  ]).toString("base64");

const EVENT = undefined as never;

/**
 * `twin` carries the name `fresh` in its SKILL.md, so it clashes although its folder differs.
 * `same/inner` wraps the skill in one more folder, which judging steps into.
 */
const FILES = {
  "fresh/SKILL.md": skillMd("fresh"),
  "other/SKILL.md": skillMd("other", "Theirs."),
  "same/inner/SKILL.md": skillMd("same"),
  "twin/SKILL.md": skillMd("fresh"),
  "unnamed/SKILL.md": "No front matter",
};

test("a bundle's skills are shown first, and only what was shown and ticked is brought in", async (t) => {
  const { skills, folder } = await skillsDesk(t);
  const { checkMoveSkills, bringInMoveSkills } = createMoveSkillCommands({ folder });
  const own = { "other/SKILL.md": skillMd("other", "Mine."), "same/SKILL.md": skillMd("same") };
  await put(skills, own);

  const checked = (await checkMoveSkills(EVENT, bundleOf(FILES))).skills;
  assert.deepEqual(
    Object.fromEntries(checked.map(({ name, status, refusal }) => [name, refusal?.code ?? status])),
    {
      fresh: "new",
      linked: "link",
      other: "replaces",
      same: "already_in_brivane",
      twin: "same_name",
      unnamed: "plain_opening",
    },
  );
  const bringIn = async (files: Record<string, string>, replace: boolean) => {
    // Results come sorted by folder name, so the first three are `fresh`, `linked` and `other`.
    const chosen = checked
      .slice(0, 3)
      .map(({ name, fingerprint }) => ({ name, fingerprint, replace }));
    const brought = await bringInMoveSkills(EVENT, bundleOf(files), chosen);
    return brought.map((one) => (one.ok ? one.replaced : one.reason));
  };

  // The added file changes the digest of `fresh`, so its old fingerprint no longer matches.
  // `other` is unchanged but taken, and `replace` is false.
  assert.deepEqual(await bringIn({ ...FILES, "fresh/run.sh": "added" }, false), [
    "changed",
    "link",
    "exists",
  ]);
  assert.deepEqual(await filesBelow(skills), own);
  // With the original files the fingerprints match again. `fresh` reports false because nothing
  // was there to replace, and `other` reports true.
  assert.deepEqual(await bringIn(FILES, true), [false, "link", true]);
  assert.deepEqual(await filesBelow(skills), {
    ...own,
    "fresh/SKILL.md": FILES["fresh/SKILL.md"],
    "other/SKILL.md": FILES["other/SKILL.md"],
  });

  const escaping = await checkMoveSkills(EVENT, bundleOf({ "a/../../x": "" }));
  assert.deepEqual([escaping.skills, escaping.unreadable?.code], [[], "unsafe_path"]);
  await assert.rejects(
    bringInMoveSkills(EVENT, bundleOf(FILES), [{ name: "fresh" }]),
    /fingerprint/,
  );
});

test("a full disk fails the check, instead of refusing each skill for its name", async (t) => {
  const { folder } = await skillsDesk(t);
  const full = Object.assign(new Error("no space left on device"), { code: "ENOSPC" });
  const writeFile = t.mock.method(disk, "writeFile", () => Promise.reject(full));
  // Named imports of a built-in module don't see a patched default export until they are synced.
  // The same call is needed after restoring, or later tests would keep the failing `writeFile`.
  syncBuiltinESMExports();
  t.after(() => {
    writeFile.mock.restore();
    syncBuiltinESMExports();
  });
  await assert.rejects(
    createMoveSkillCommands({ folder }).checkMoveSkills(EVENT, bundleOf(FILES)),
    full,
  );
});
