/*
 * Tries the copy rules on real folders below one temporary root: where a link may lead, what a
 * scan counts or leaves, and where the two limits lie. The tests share the skill folder and the
 * places set up before them. Each makes and names its own further links and folders, so none
 * disturbs another's.
 */
import assert from "node:assert/strict";
import disk, { mkdir, mkdtemp, realpath, rm, symlink, truncate, writeFile } from "node:fs/promises";
import { syncBuiltinESMExports } from "node:module";
import { tmpdir } from "node:os";
import { join } from "node:path";
import test, { after } from "node:test";
import { resolveRoots } from "@ombrelay/foundation/layout/folder-layout";
import { followLink, SKILL_COPY_MAX_BYTES, scanSkill, skillToCopy } from "./copy-scan.ts";

/**
 * The temporary folder may itself be reached through a link, and `followLink` answers with real
 * paths, so the expected ones must be real too.
 */
const root = await realpath(await mkdtemp(join(tmpdir(), "copy-scan-")));
after(() => rm(root, { recursive: true }));

const home = join(root, "people", "me");
const userData = join(root, "app");
const places = resolveRoots({ platform: process.platform, env: {}, home, userData });
const machineRoot = places.machineRoot;
const skill = join(root, "elsewhere", "notes");
await mkdir(join(skill, "data", ".hidden"), { recursive: true });
await mkdir(home, { recursive: true });
// A folder inside the app's own whose name merely begins with two dots; it must not be taken for a
// path that leads outside.
await mkdir(join(machineRoot, "..odd"), { recursive: true });
await writeFile(join(skill, "SKILL.md"), "abc");
await writeFile(join(skill, "data", ".hidden", "x"), "de");
await symlink(home, join(skill, "data", "link"));

test("a link is followed to a skill, but never to what would take in too much", async () => {
  const link = join(root, "link");
  for (const { to, answer } of [
    { to: skill, answer: { source: skill } },
    { to: join(root, "nowhere"), answer: { refused: "nowhere" } },
    { to: join(skill, "SKILL.md"), answer: { refused: "nowhere" } },
    { to: "/", answer: { refused: "root" } },
    { to: home, answer: { refused: "home" } },
    { to: join(root, "people"), answer: { refused: "home" } },
    { to: join(machineRoot, "..odd"), answer: { refused: "own" } },
  ]) {
    await symlink(to, link);
    assert.deepEqual(await followLink(link, places), answer, to);
    await rm(link);
  }
});

test("a link to a silent drive holds nobody up", async (t) => {
  const [drive, link] = [join(root, "drive"), join(root, "away")];
  await mkdir(drive);
  await symlink(drive, link);
  const { lstat } = disk;
  const never = new Promise<never>(() => {});
  t.mock.method(disk, "lstat", (path: string) => (path === drive ? never : lstat(path)));
  // Named imports of a built-in module see a changed method only after this call, so it is needed
  // again once the mock is undone.
  syncBuiltinESMExports();
  t.after(() => {
    t.mock.restoreAll();
    syncBuiltinESMExports();
  });
  assert.deepEqual(await followLink(link, places), { refused: "nowhere" });
});

test("a copy holds hidden files and names what it leaves", async () => {
  const found = await skillToCopy(skill, places);
  assert.deepEqual(found, {
    source: skill,
    scan: {
      bytes: 5,
      left: [
        { item: join(skill, "data", "link"), reason: "a link inside a skill is not followed" },
      ],
    },
  });
});

test("a skill past either limit isn't copied at all", async () => {
  const large = join(root, "large");
  await mkdir(large);
  const sized = join(large, "0");
  await writeFile(sized, "");
  // Sets the length without writing 50 MiB from memory. With the 1,999 empty files below, the
  // folder is exactly at both limits.
  await truncate(sized, SKILL_COPY_MAX_BYTES);
  const names = Array.from({ length: 1999 }, (_, at) => join(large, `f${at}`));
  await Promise.all(names.map((name) => writeFile(name, "")));
  assert.ok("bytes" in (await scanSkill(large)));
  await truncate(sized, SKILL_COPY_MAX_BYTES + 1);
  assert.deepEqual(await scanSkill(large), { reject: "bytes" });
  // Both limits are now broken, and "files" is the answer because the count is judged before any
  // size is read.
  await writeFile(join(large, "one-more"), "");
  assert.deepEqual(await scanSkill(large), { reject: "files" });
});
