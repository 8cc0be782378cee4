/*
 * Runs the scratch-folder functions and the engine-configuration lookup against real folders below
 * one temporary folder, which is made before the tests and deleted after them. Each test uses
 * names of its own there, so none meets another's files. Removal deletes in the background and
 * returns earlier, so the first test has to wait for the disk to settle before it compares what is
 * left.
 */
import assert from "node:assert/strict";
import { mkdir, mkdtemp, readdir, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { after, before, test } from "node:test";
import { setImmediate as nextTurn } from "node:timers/promises";
import { workspaceIdForPath } from "@ombrelay/foundation/workspaces/ids";
import {
  ensureWorkspaceFiles,
  finishRemovals,
  makeScratchDirs,
  opencodeConfigPath,
  removeScratchDir,
} from "./chat-folders.ts";
import { buildWorkspaceInfos } from "./entries.ts";

let folder = "";
before(async () => {
  folder = await mkdtemp(join(tmpdir(), "chat-folders-"));
});
after(() => rm(folder, { recursive: true }));

const projects = (...paths: string[]) =>
  buildWorkspaceInfos(
    paths.map((path) => ({ path })),
    "/",
  );

test("scratch folders are made for the listed projects, and only a removed project's is deleted", async () => {
  const root = join(folder, "scratch");
  const [a, b, c] = [workspaceIdForPath("/a"), workspaceIdForPath("/b"), workspaceIdForPath("/c")];
  const remote = { id: "rem_1", name: "", path: "/c", preset: "", workspaceType: "remote" };
  await makeScratchDirs(root, [...(await projects("/a", "/b")), remote]);
  for (const id of [a, b]) await writeFile(join(root, id, "draft.txt"), "kept");

  // The list has lost "/b".
  await makeScratchDirs(root, await projects("/a", "/c"));
  // Renames the folder to a `removed-` name before deleting it, so the path is free for a new one
  // at once.
  await removeScratchDir(root, "/a");
  // The move finds nothing here, which counts as done and not as a failure.
  await removeScratchDir(root, "/never/used");
  await makeScratchDirs(root, await projects("/a"));
  // Empty, because the draft left with the renamed folder; this one was made anew by the call
  // above.
  assert.deepEqual(await readdir(join(root, a)), []);
  assert.deepEqual(await readdir(join(root, b)), ["draft.txt"]);

  // A crash interrupted this deletion.
  await mkdir(join(root, "removed-1", "work"), { recursive: true });
  await finishRemovals(root);
  // Three entries are the folders of a, b and c. Until the deletions end, `removed-` folders add
  // to the count.
  const isDone = async () => (await readdir(root)).length === 3;
  while (!(await isDone())) await nextTurn();
  assert.deepEqual(new Set(await readdir(root)), new Set([a, b, c]));
});

test("a folder is addressed by the engine configuration it has, its own before the hidden one", async () => {
  const site = join(folder, "site");
  await mkdir(join(site, ".opencode"), { recursive: true });
  assert.equal(await opencodeConfigPath(site), join(site, "opencode.jsonc"));
  // Ordered from the weakest name to the strongest. The files written earlier stay, so each new
  // one has to win over all before it.
  for (const name of [".opencode/opencode.json", ".opencode/opencode.jsonc", "opencode.json"]) {
    await writeFile(join(site, name), "{}");
    assert.equal(await opencodeConfigPath(site), join(site, name));
  }
});

test("a folder whose engine configuration can't be read can't become a project", async () => {
  // A folder in the file's place: the lookup finds that it exists, and reading it then fails. Only
  // a missing file passes as no configuration.
  await mkdir(join(folder, "odd", "opencode.json"), { recursive: true });
  await assert.rejects(ensureWorkspaceFiles(join(folder, "odd")), { code: "EISDIR" });
  await assert.rejects(ensureWorkspaceFiles(" "), { code: "invalid_workspace_path" });
  await ensureWorkspaceFiles(join(folder, "new"));
});
