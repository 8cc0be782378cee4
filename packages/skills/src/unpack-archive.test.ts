/*
 * Builds small zips in memory, unpacks each into an empty temporary folder and looks at the
 * refusal and the paths written. The cases cover entries that are skipped, names that must stop an
 * archive before any write, and the code that other bad archives get.
 */
import assert from "node:assert/strict";
import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { makeZip, type TestEntry } from "@ombrelay/foundation/zip/testing/make-zip";
import { unpackArchive } from "./unpack-archive.ts";

async function unpack(t: TestContext, zip: Buffer) {
  const root = await mkdtemp(join(tmpdir(), "archive-"));
  t.after(() => rm(root, { recursive: true, force: true }));
  const folder = join(root, "into");
  await mkdir(folder);
  await writeFile(join(root, "a.skill"), zip);
  const refusal = await unpackArchive(join(root, "a.skill"), folder);
  const written = await readdir(folder, { recursive: true });
  // `readdir` gives system separators in no promised order, so both are evened out before
  // comparing.
  return { refusal, folder, written: written.map((path) => path.replaceAll("\\", "/")).sort() };
}

const SKILL = { name: "SKILL.md", data: "---", method: 8 };

test("files are unpacked without noise and empty folders", async (t) => {
  // The `__MACOSX` entry is both a link and a path that climbs out, yet the archive passes,
  // because noise is skipped before either check.
  const entries = [
    SKILL,
    { name: ".\\notes\\år.md", data: "text", mode: 0o100644 },
    { name: "empty/" },
    { name: "__MACOSX/../../evil", mode: 0o120777 },
  ];
  const { refusal, folder, written } = await unpack(t, makeZip(entries, "a comment"));
  assert.equal(refusal, null);
  assert.deepEqual(written, ["SKILL.md", "notes", "notes/år.md"]);
  assert.equal(await readFile(join(folder, "SKILL.md"), "utf8"), "---");
});

for (const name of ["../x", "a\\..\\..\\x", "/x", "C:/x", "a/AUX.txt", "a\nb"]) {
  test(`${JSON.stringify(name)} refuses the archive before anything is written`, async (t) => {
    // The good entry comes first, so an empty folder proves that the later name was judged before
    // writing began.
    const { refusal, written } = await unpack(t, makeZip([SKILL, { name }]));
    assert.deepEqual(refusal, {
      archive: { code: "unsafe_path", path: name },
      error: `\`${name}\` in the archive points outside it, or is a name a computer cannot write.`,
    });
    assert.deepEqual(written, []);
  });
}

const withSkill = (...entries: TestEntry[]) => makeZip([SKILL, ...entries]);
/**
 * Two halves make exactly 64 MiB; the three bytes of SKILL.md take the sum over it.
 */
const HALF = 32 * 1024 * 1024;

// The 4,000 equal folder entries would create nothing, but entries are counted before folders are
// skipped.
for (const [what, zip, code] of [
  ["a link", withSkill({ name: "a", mode: 0o120777 }), "link"],
  ["a device", withSkill({ name: "a", mode: 0o020644 }), "unreadable"],
  ["no zip", Buffer.from("text"), "unreadable"],
  ["a name twice", withSkill(SKILL), "unreadable"],
  ["a file in a folder's place", withSkill({ name: "SKILL.md/a/b" }), "unreadable"],
  ["encryption", withSkill({ name: "a", flags: 1 }), "unreadable"],
  ["another method", withSkill({ name: "a", method: 12 }), "unreadable"],
  ["4,001 entries", withSkill(...Array(4000).fill({ name: "a/" })), "too_large"],
  ["over 64 MiB", withSkill({ name: "a", size: HALF }, { name: "b", size: HALF }), "too_large"],
  ["more than it declares", withSkill({ name: "a", data: "ab", size: 1 }), "too_large"],
  ["a bomb", withSkill({ name: "a", data: " ".repeat(99_999), method: 8, size: 9 }), "too_large"],
] as const) {
  test(`an archive with ${what} is refused as ${code}`, async (t) => {
    const { refusal } = await unpack(t, zip);
    // An archive's refusal nests its code, while a link's has it at the top. Without a refusal
    // this is undefined, which matches no expected code.
    assert.equal(refusal && "archive" in refusal ? refusal.archive.code : refusal?.code, code);
  });
}
