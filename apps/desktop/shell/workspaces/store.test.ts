import assert from "node:assert/strict";
import { existsSync } from "node:fs";
import { mkdir, readFile, rename, rm, stat, symlink } from "node:fs/promises";
import { join } from "node:path";
import { test } from "node:test";
import { folderRecordFile } from "@ombrelay/foundation/workspaces/folder-record";
import { workspaceIdForPath } from "@ombrelay/foundation/workspaces/ids";
import type { WorkspaceList } from "@ombrelay/types/desktop/workspaces";
import { normalizeRecoveredWorkspacePath, normalizeWorkspacePathKey } from "./paths.ts";
import { createDesktop, put, readJson } from "./testing/desktop.ts";

const EMPTY = { selectedId: "", watchedId: null, activeId: null, workspaces: [] };
const namesIn = ({ workspaces }: WorkspaceList) => workspaces.map(({ name }) => name);

test("a project is made, renamed and forgotten, in a private file that older releases read", async (t) => {
  const { home, roots, store, call } = await createDesktop(t);
  const file = roots.desktop.workspacesFile;
  assert.deepEqual(await call("workspaceBootstrap"), EMPTY);
  assert.equal(existsSync(file), false);

  const path = join(home, "new", "site");
  const id = workspaceIdForPath(path);
  const created = await call("workspaceCreate", { folderPath: " ~/new/site/ " });
  const ids = { selectedId: id, watchedId: id, activeId: id };
  assert.partialDeepStrictEqual(created, {
    ...ids,
    selectedWorkspaceId: id,
    watchedWorkspaceId: id,
    workspaces: [{ id, path, name: "site", preset: "starter", ombrelayToken: null }],
  });
  assert.deepEqual(await readJson(file), created);
  assert.ok(existsSync(path));
  if (process.platform !== "win32") assert.equal((await stat(file)).mode & 0o777, 0o600);

  const renamed = await call("workspaceUpdateDisplayName", { workspaceId: id, displayName: "Web" });
  assert.equal(renamed.workspaces[0]?.displayName, "Web");
  assert.equal((await call("workspaceSetRuntimeActive", " ")).watchedId, null);

  const tokens = { version: 1, workspaces: { "/other": { clientToken: "kept" } } };
  await put(roots.desktop.serverTokensFile, tokens);
  await store.recordStartedFolder(path);
  assert.partialDeepStrictEqual(await call("workspaceForget", id), EMPTY);
  assert.deepEqual(await readJson(roots.desktop.serverTokensFile), tokens);
  assert.deepEqual(namesIn(await call("workspaceBootstrap")), []);
  assert.ok(existsSync(folderRecordFile(roots, path)));
});

test("a folder is listed once however it is reached, and never one of the app's own", async (t) => {
  const { home, roots, call } = await createDesktop(t);
  await mkdir(join(home, "real"));
  await symlink(join(home, "real"), join(home, "link"), "junction");
  await call("workspaceCreate", { folderPath: "~/link/site", name: "First" });
  const again = await call("workspaceCreate", { folderPath: "~/real/site", name: "Second" });
  assert.deepEqual(namesIn(again), ["Second"]);
  // The folder moves, and a link takes its place.
  await rename(join(home, "real", "site"), join(home, "moved"));
  await symlink(join(home, "moved"), join(home, "real", "site"), "junction");
  const third = await call("workspaceCreate", { folderPath: "~/moved", name: "Third" });
  assert.deepEqual([namesIn(third), third.selectedId], [["Third"], again.selectedId]);

  await symlink(roots.userData, join(home, "inside"), "junction");
  for (const folderPath of ["~", join(roots.userData, "new"), "~/inside/new"]) {
    await assert.rejects(call("workspaceCreate", { folderPath }), /cannot be a project$/);
  }
  assert.equal(existsSync(join(roots.userData, "new")), false);
  await assert.rejects(call("workspaceCreate"), { message: "folderPath is required" });
});

test("changes and a repair that overlap all reach the file, in the order asked", async (t) => {
  const { roots, call } = await createDesktop(t);
  const workspaces = ["a", "b"].map((id) => ({ id, name: id, path: `/${id}` }));
  await put(roots.desktop.workspacesFile, `${JSON.stringify({ workspaces })}tail`);
  await Promise.all([
    call("workspaceBootstrap"),
    call("workspaceSetSelected", "unknown"),
    call("workspaceSetSelected", "b"),
    call("workspaceForget", "a"),
    call("workspaceCreate", {}).catch(() => {}),
    call("workspaceSetRuntimeActive", "b"),
  ]);
  const list = await readJson(roots.desktop.workspacesFile);
  assert.deepEqual([list.selectedId, list.watchedId, namesIn(list)], ["b", "b", ["b"]]);
});

test("an older list is repaired once: its tail, its remote ids and its repeats", async (t) => {
  const { roots, call } = await createDesktop(t);
  const file = roots.desktop.workspacesFile;
  const remote = { workspaceType: "remote", remoteType: "ombrelay" };
  const local = { id: "ws_1", name: 'a "}" \\', own: true };
  const workspaces = [
    { ...remote, id: "rem_abc", name: "stale", ombrelayWorkspaceId: "abc" },
    local,
    null,
    { ...remote, id: "old", name: "fresh", ombrelayHostUrl: "http://far:1/workspace/abc/" },
  ];
  await put(file, `${JSON.stringify({ selectedWorkspaceId: "old", workspaces })}"x"}]}`);
  const list = await call("workspaceBootstrap");
  assert.deepEqual(namesIn(list), ["fresh", local.name]);
  assert.partialDeepStrictEqual(await readJson(file), {
    selectedId: "rem_abc",
    workspaces: [
      { id: "rem_abc", baseUrl: "http://far:1", ombrelayHostUrl: "http://far:1" },
      local,
    ],
  });
  const { ino } = await stat(file);
  await call("workspaceBootstrap");
  assert.equal((await stat(file)).ino, ino);
});

test("a lost list is rebuilt from the started folders and the server's list, and the member is told", async (t) => {
  const told: string[] = [];
  const showMessageBox = async ({ detail = "" }) => ({ response: told.push(detail) });
  const { home, roots, store, call } = await createDesktop(t, { showMessageBox });
  const file = roots.desktop.workspacesFile;
  const [a, b, c] = [join(home, "a"), join(home, "b"), join(home, "c")];
  for (const folder of [a, b]) await mkdir(folder);
  const started = { [a]: { updatedAt: 5 }, [b]: { updatedAt: 9 }, [`${b}/`]: null, "~/gone": {} };
  await put(roots.desktop.serverTokensFile, { workspaces: started });
  const far = { id: "rem_far", workspaceType: "remote", baseUrl: "http://far:1" };
  const workspaces = [far, { id: "ws_c", path: c }, { id: "ws_b", path: b, name: "Bees" }];
  await put(roots.server.configFile, { workspaces });
  const served = { [a]: [], [join(home, "unplugged")]: [] };
  await put(join(roots.server.runtimeDir, "project-folders.json"), served);
  const rebuilt = ["Bees", "a", "unplugged", "c", "Workspace"];

  for (const { lose, says } of [
    { lose: () => rm(file, { force: true }), says: `${file} is gone` },
    { lose: () => put(file, '{"workspaces": [{"id"'), says: `kept as ${file}.damaged` },
  ]) {
    const { store } = await createDesktop(t, { roots, showMessageBox });
    await lose();
    const list = await store.readWorkspaceState();
    assert.deepEqual([namesIn(list), list.selectedId], [rebuilt, "ws_b"]);
    assert.deepEqual(await readJson(file), list);
    await store.readWorkspaceState();
    assert.equal(told.splice(0).join().split(says).length, 2);
  }
  assert.equal(await readFile(`${file}.damaged`, "utf8"), '{"workspaces": [{"id"');
  await call("resetOmbrelayState");
  assert.deepEqual([file, `${file}.damaged`].filter(existsSync), []);

  // A link to itself can't be read by any user, but could be written over.
  await symlink(file, file);
  assert.deepEqual(namesIn(await call("workspaceBootstrap")), rebuilt);
  await assert.rejects(call("workspaceSetSelected", "a"), { code: "ELOOP" });
  assert.deepEqual(await store.listLocalWorkspacePaths(), [b, a, join(home, "unplugged"), c]);
  assert.match(told.join(), /ELOOP.*can't save changes/s);
});

test("before the first project there is no list, and nothing to tell", async (t) => {
  const { home, roots, store, call } = await createDesktop(t);
  assert.deepEqual(await call("workspaceBootstrap"), EMPTY);
  // As after the move of an older installation's data.
  await put(roots.server.configFile, { workspaces: [{ id: "ws_1", path: join(home, "site") }] });
  assert.equal(await store.adoptServerFolders(), 1);
});

test("the server's projects are adopted once each, and the selection stays", async (t) => {
  const { home, roots, store, call } = await createDesktop(t);
  const [own, made, extra] = [join(home, "own"), join(home, "made"), join(home, "extra")];
  const { selectedId } = await call("workspaceCreate", { folderPath: own });
  const workspaces = [
    { id: "other-id", path: `${own}/` },
    { id: " ws_made ", path: made, extraFolders: [extra, " ", 1] },
    { id: "second-id", path: made },
    { path: join(home, "no-id") },
    { id: "rem_1", path: "/far", workspaceType: "remote", extraFolders: ["/far/extra"] },
  ];
  await put(roots.server.configFile, { workspaces });
  assert.deepEqual([await store.adoptServerFolders(), await store.adoptServerFolders()], [1, 0]);
  assert.deepEqual(await store.listMemberFolders(), [own, made, extra]);
  assert.equal((await call("workspaceBootstrap")).selectedId, selectedId);

  await put(roots.server.configFile, { workspaces: [{ id: "ws_new", path: join(home, "new") }] });
  assert.deepEqual(namesIn(await call("workspaceSetSelected", "ws_new")), ["own", "made", "new"]);
});

test("folders authorised at the same moment are all kept; a damaged record is left alone", async (t) => {
  const { home, roots, call } = await createDesktop(t);
  const workspacePath = join(home, "site");
  const authorise = (folder: object) =>
    call("workspaceAddAuthorizedRoot", { workspacePath, ...folder });
  await Promise.all(
    [{ folderPath: "/a" }, { authorizedRoot: "/b" }, { folderPath: "/a" }].map(authorise),
  );
  const { authorizedRoots } = await call("workspaceOmbrelayRead", { workspacePath });
  assert.deepEqual(authorizedRoots, [workspacePath, "/a", "/b"]);

  const file = folderRecordFile(roots, workspacePath);
  await put(file, "{");
  await assert.rejects(authorise({ folderPath: "/c" }), SyntaxError);
  assert.equal(await readFile(file, "utf8"), "{");
  assert.equal((await call("workspaceOmbrelayWrite", { workspacePath })).stdout, `Wrote ${file}`);
  const blank = { version: 1, workspace: null, authorizedRoots: [], reload: null };
  assert.deepEqual(await readJson(file), blank);
});

test("two projects may differ in letter case alone where the system allows it", () => {
  for (const [platform, isOneFolder] of [
    ["linux", false],
    ["darwin", true],
    ["win32", true],
  ] as const) {
    const [roof, other] = ["/p/Roof", "/p/roof/"].map((path) =>
      normalizeWorkspacePathKey(path, platform),
    );
    assert.equal(roof === other, isOneFolder, platform);
  }
});

test("a path stored on Windows loses its long-path prefix", () => {
  for (const [stored, path] of [
    [String.raw`\\?\unc\host\share`, String.raw`\\host\share`],
    [" //?/C:/site ", String.raw`C:\site`],
  ]) {
    assert.equal(normalizeRecoveredWorkspacePath(stored, "win32"), path);
  }
  assert.equal(normalizeRecoveredWorkspacePath("//?/x", "linux"), "//?/x");
});
