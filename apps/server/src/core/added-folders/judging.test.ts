/*
 * Tests the verdict on adding a folder in three stages. Real folders and links in a temporary home
 * go through the actual file system first. Then a fake disk supplies the real paths, so that macOS
 * and Windows cases run on any system. The last table needs no disk, because the one-click rule
 * works on path text alone.
 */
import assert from "node:assert/strict";
import { mkdir, mkdtemp, realpath, rm, symlink, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { after, before, test } from "node:test";
import { resolveRoots } from "@ombrelay/foundation/layout/folder-layout";
import { type FolderDisk, inOrdinaryPlace, judgeFolder, realFolderPath } from "./judging.ts";

let home: string;
// The loops below register their tests before this hook has run, so "home" may be read inside test
// bodies but not while the tables are built.
before(async () => {
  // The temporary folder can itself lie behind a link, and the verdicts carry real paths, so the
  // expected ones must start from a real path too.
  home = await realpath(await mkdtemp(join(tmpdir(), "judging-")));
  for (const name of ["data", "what?", "disk/app/server"]) {
    await mkdir(join(home, name), { recursive: true });
  }
  await writeFile(join(home, "file"), "");
  await symlink("data", join(home, "link"));
  await symlink("disk", join(home, "settings"));
});
after(() => rm(home, { recursive: true }));

/** The app's own folders lie behind a link. */
const judge = (path: string) => {
  const userData = join(home, "settings", "app");
  return judgeFolder(path, resolveRoots({ platform: process.platform, env: {}, userData, home }));
};

for (const [name, reason] of [
  ["file", "not_a_folder"],
  ["missing", "not_a_folder"],
  ["what?", "unwritable_name"],
  [".", "plenvo_folder"], // it holds the app's own
  ["settings/app", "plenvo_folder"],
  ["disk/app", "plenvo_folder"],
  ["disk/app/server", "plenvo_folder"],
] as const) {
  test(`${name} is refused as ${reason}`, async () => {
    assert.deepEqual(await judge(join(home, name)), { ok: false, reason });
  });
}

test("a folder is recorded by its real path, and a path that isn't whole names none", async () => {
  const [picked, real] = [join(home, "link"), join(home, "data")];
  assert.deepEqual(await judge(picked), { ok: true, real, picked });
  assert.equal(await realFolderPath(picked), real);
  // Nothing exists there, so the lookup fails and the given text is merely composed: "e" with
  // U+0301 becomes the single character U+00E9.
  assert.equal(await realFolderPath("/gone/Cafe\u0301"), "/gone/Caf\u00e9");
  for (const path of ["", "data", "."]) assert.equal((await judge(path)).ok, false, path);
});

const places = {
  linux: { home: "/home/m", userData: "/home/m/.config/app" },
  darwin: { home: "/Users/m", userData: "/Users/m/Library/Application Support/app" },
  win32: { home: "C:\\Users\\m", userData: "C:\\Users\\m\\AppData\\Roaming\\app" },
};

// The fourth value is what the fake disk returns as the real path, where it differs from the
// picked one. "D:" must get its root back, and "\\?\UNC\server\share\a" is recorded as
// "\\server\share\a".
for (const [platform, path, answer, found] of [
  ["darwin", "/", "holds_disks"],
  ["darwin", "/Volumes", "holds_disks"],
  ["darwin", "/Volumes/Drive", "/Volumes/Drive"],
  ["win32", "D:\\", "D:\\", "D:"],
  ["win32", "Z:\\a", "\\\\server\\share\\a", "\\\\?\\UNC\\server\\share\\a"],
  ["win32", "D:\\a", "D:\\a", "\\\\?\\D:\\a"],
  ["win32", "c:\\users\\M", "plenvo_folder"],
] as const) {
  test(`on ${platform} ${path} gives ${answer}`, async () => {
    const disk: FolderDisk = { realPath: async () => found ?? path, isFolder: async () => true };
    const roots = resolveRoots({ platform, env: {}, ...places[platform] });
    const verdict = await judgeFolder(path, roots, disk);
    assert.equal(verdict.ok ? verdict.real : verdict.reason, answer);
  });
}

// Depth decides on mounted drives: "/media/m/Drive/a" has the three segments needed below
// "/media", while "/media/m/Drive" has two. On Linux the home must match in letter case, but
// "documents" inside it need not.
for (const [platform, ordinary, others] of [
  [
    "darwin",
    [
      "/Users/m/Documents",
      "/users/M/OneDrive - Firm/x",
      "/Users/m/Library/CloudStorage/Box",
      "/Volumes/Drive/a",
    ],
    [
      "/Users/m",
      "/Users/m/.ssh",
      "/Users/m/Documents/.git/x",
      "/Users/m/Library/CloudStorage",
      "/Users/m/Library/Mail",
      "/Users/other/Documents",
      "/Volumes/Drive",
    ],
  ],
  [
    "linux",
    [
      "/home/m/documents/x",
      "/home/m/iCloud Drive",
      "/media/m/Drive/a",
      "/mnt/d/a",
      "/run/media/m/d/a",
    ],
    [
      "/home/M/Documents",
      "/home/m/Documents2",
      "/media/m/Drive",
      "/mnt/d",
      "/mnt/d/.a",
      "/etc",
      "Documents",
    ],
  ],
  [
    "win32",
    ["c:\\users\\M\\Documents\\x", "D:\\Work", "\\\\server\\share\\a"],
    ["C:\\Work", "D:\\", "D:\\.a", "\\\\server\\share", "\\\\server\\share\\.a"],
  ],
] as const) {
  test(`on ${platform} one click adds a folder from the member's ordinary places only`, () => {
    const { home } = places[platform];
    const isOrdinary = (path: string) => inOrdinaryPlace(path, { home, platform });
    assert.deepEqual([...ordinary, ...others].filter(isOrdinary), ordinary);
  });
}
