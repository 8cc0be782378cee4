/*
 * Tests how a project's folders are cleaned, compared and written out for the plugins, and how a
 * repository around a folder is found. The first three tests work on plain values, the last on a
 * temporary tree that gains a second repository halfway through.
 */
import assert from "node:assert/strict";
import { mkdir, mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join, parse } from "node:path";
import { test } from "node:test";
import {
  extraFoldersOf,
  largerRepositoryOf,
  projectFolderKey,
  projectFoldersDocument,
} from "./project-folders.ts";

const project = { workspaceType: "local", path: "/home/m/site" };

test("a project's other folders are the named ones, each once, without its own", () => {
  // The first entry is the project's own folder with a trailing slash, and "/data/x/../b" resolves
  // to "/data/b", which is already listed. The rest keep their given order, so "/data/b" stays
  // ahead of "/data/a".
  const extraFolders = ["/home/m/site/", "/data/b", 7, " ", "/data/a", "/data/x/../b", null];
  assert.deepEqual(extraFoldersOf({ ...project, extraFolders }), ["/data/b", "/data/a"]);
  assert.deepEqual(extraFoldersOf({ ...project, extraFolders: "/data/b" }), []);
  assert.deepEqual(extraFoldersOf({ ...project, workspaceType: "remote", extraFolders }), []);
});

test("Windows folders are compared without letter case", () => {
  assert.equal(
    projectFolderKey("C:\\Data\\B\\", "win32"),
    projectFolderKey("c:\\data\\b", "win32"),
  );
  assert.notEqual(projectFolderKey("/Data", "linux"), projectFolderKey("/data", "linux"));
});

test("the plugins' file lists every project of this computer in order", () => {
  const text = projectFoldersDocument([
    { ...project, extraFolders: ["/data/b"] },
    { workspaceType: "remote", path: "/srv/site" },
    { workspaceType: "local", path: " " },
    { workspaceType: "local", path: "/home/m/chat" },
  ]);
  // The projects are sorted by path, not kept as given, and one without extra folders still gets
  // an empty list.
  assert.equal(text, '{\n  "/home/m/chat": [],\n  "/home/m/site": [\n    "/data/b"\n  ]\n}\n');
  assert.equal(projectFoldersDocument([]), "{}\n");
});

test("a folder inside a repository has a larger one, and the repository's root has none", async () => {
  const home = await mkdtemp(join(tmpdir(), "repository-"));
  const inside = join(home, "work", "tree", "docs");
  try {
    await mkdir(inside, { recursive: true });
    await mkdir(join(home, ".git"));
    assert.deepEqual(await largerRepositoryOf(inside, home), { root: home, homeOrDriveRoot: true });
    // This marker is a file rather than a folder, and being nearer to "docs" it wins over the one
    // in the home.
    await writeFile(join(home, "work", "tree", ".git"), "gitdir: elsewhere"); // as a worktree has
    const tree = { root: join(home, "work", "tree"), homeOrDriveRoot: false };
    assert.deepEqual(await largerRepositoryOf(inside, home), tree);
    // A folder with its own marker gives no result, even though the home above it has one too.
    assert.equal(await largerRepositoryOf(tree.root, home), undefined);
    assert.equal(await largerRepositoryOf(parse(home).root, home), undefined);
  } finally {
    await rm(home, { recursive: true, maxRetries: 10 });
  }
});
