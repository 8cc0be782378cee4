/*
 * Runs the listing and the reading of a shared skill folder against real files in one temporary
 * folder. The first test fixes what is sent, what is named as left out and what is dropped without
 * mention; the second tries both caps at their edge. Each file is written with its own path as its
 * text, so contents, digests and byte totals follow from the paths.
 */
import assert from "node:assert/strict";
import { mkdir, mkdtemp, rm, symlink, truncate, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import test, { after } from "node:test";
import { digestOf } from "@ombrelay/foundation/values/secrets";
import { listSkillFolderPaths, readSkillFolderFiles } from "./shared-folder.ts";

const root = await mkdtemp(join(tmpdir(), "shared-folder-"));
after(() => rm(root, { recursive: true }));

async function write(...paths: string[]): Promise<void> {
  for (const path of paths) {
    await mkdir(dirname(join(root, path)), { recursive: true });
    await writeFile(join(root, path), path);
  }
}

test("sharing sends the skill's own files and names what it leaves out", async () => {
  const folder = "skill";
  const files = ["SKILL.md", "a/SKILL.md", "b.txt", ".env", "venv/x", "a/node_modules/x"];
  // The `__pycache__` folder ends up in neither list, while `.env`, `venv/` and `node_modules/`
  // are reported. Only the top SKILL.md is skipped, so `a/SKILL.md` is sent like any other file.
  await write(...files.map((file) => `${folder}/${file}`), `${folder}/__pycache__/x.pyc`);
  await symlink(join(root, folder, "b.txt"), join(root, folder, "link"));
  const skillMd = join(root, folder, "SKILL.md");
  const leftOut = [".env", "a/node_modules/", "link", "venv/"];
  assert.deepEqual(await listSkillFolderPaths(skillMd), {
    paths: ["a/SKILL.md", "b.txt"],
    leftOut,
  });
  const shared = await readSkillFolderFiles(skillMd);
  assert.deepEqual(shared.leftOut, leftOut);
  assert.deepEqual(shared.files[1], {
    path: "b.txt",
    sha256: digestOf("skill/b.txt"),
    contentBase64: Buffer.from("skill/b.txt").toString("base64"),
  });
});

test("a folder past either cap is not shared in part", async () => {
  const names = Array.from({ length: 998 }, (_, at) => `large/f${at}`);
  await write("large/SKILL.md", "large/a", ...names);
  const skillMd = join(root, "large", "SKILL.md");
  // `a` takes up what the 998 others leave. Each of those is as long as its path, so 999 files
  // come to exactly 8 MiB, which still passes; SKILL.md counts towards neither cap.
  await truncate(join(root, "large", "a"), 8 * 1024 * 1024 - names.join("").length);
  assert.equal((await listSkillFolderPaths(skillMd)).paths.length, 999);

  await truncate(join(root, "large", "a"), 8 * 1024 * 1024);
  const empty = { paths: [], leftOut: [] };
  assert.deepEqual(await listSkillFolderPaths(skillMd), { ...empty, overLimit: "bytes" });
  // Now 1000 files break both caps. `a` sorts first, so the bytes run over at the second file,
  // long before index 999 is reached.
  await write("large/one-more");
  assert.equal((await listSkillFolderPaths(skillMd)).overLimit, "bytes", "passed first");
  await truncate(join(root, "large", "a"), 0);
  assert.deepEqual(await listSkillFolderPaths(skillMd), { ...empty, overLimit: "files" });
  const { files, overLimit } = await readSkillFolderFiles(skillMd);
  assert.deepEqual({ files, overLimit }, { files: [], overLimit: "files" });
});
