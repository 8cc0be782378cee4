/*
 * Adds project folders through a running server and checks the answers, the stored configuration
 * and the disk. Most cases turn on a typed path that differs from the one kept: links, moved
 * folders, two spellings of a name, a blank at the end. The final tests need no server and check
 * how system errors are turned into codes.
 */
import assert from "node:assert/strict";
import { existsSync } from "node:fs";
import { mkdir, readFile, rename, stat, symlink, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { test } from "node:test";
import { errorCodeOf } from "@ombrelay/foundation/values/errors";
import { workspaceIdForPath } from "@ombrelay/foundation/workspaces/ids";
import { readOmbrelayWorkspaceConfig } from "../core/state/settings-documents.ts";
import { buildWorkspaceInfos } from "../core/workspaces/entries.ts";
import { type RunningServer, runServer } from "../testing/running-server.ts";
import { folderAccessError } from "./project-folder.ts";

const addLocal = ({ ask }: RunningServer, body: object) =>
  ask("POST /workspaces/local", { as: "host", body });

test("a folder becomes the active project under its real path, and is written down", async (t) => {
  const server = await runServer(t, { options: { opencodeBaseUrl: "http://127.0.0.1:9" } });
  const { config, folder, ask } = server;
  await mkdir(join(folder, "real"));
  await symlink(join(folder, "real"), join(folder, "link"));

  // "inside" doesn't exist yet: its id must be the one that its real path gives from now on.
  const path = join(folder, "real", "inside");
  const id = workspaceIdForPath(path);
  // The body goes through the link, while the entry must hold the path through "real" and the id
  // derived from it.
  const added = await addLocal(server, { folderPath: join(folder, "link", "inside") });
  const entry = { id, path, name: "inside", preset: "starter", workspaceType: "local" };
  assert.equal(added.status, 201);
  // The new project comes first, and the empty object matches whatever entry follows it.
  const workspaces = [{ ...entry, opencode: { baseUrl: "http://127.0.0.1:9" } }, {}];
  assert.partialDeepStrictEqual(added.body, { activeId: id, persisted: true, workspaces });
  assert.ok((await stat(path)).isDirectory());

  const stored = JSON.parse(await readFile(config.configPath, "utf8"));
  // An exact comparison, unlike the partial one above: it also proves that the engine's address
  // isn't written to the file.
  assert.deepEqual(stored.workspaces[0], entry);
  assert.ok(stored.authorizedRoots.includes(path));
  const settings = await readOmbrelayWorkspaceConfig(config, id);
  assert.partialDeepStrictEqual(settings, { workspace: { name: "inside", preset: "starter" } });
  const { body: log } = await ask(`GET /workspace/${id}/audit?limit=1`);
  const summary = "Created workspace inside";
  assert.partialDeepStrictEqual(log, { items: [{ action: "workspace.create", summary }] });
});

test("a project that is added again is selected, with all that was set on it", async (t) => {
  const server = await runServer(t);
  const { config, site, folder } = server;
  Object.assign(config.workspaces[0] ?? {}, { name: "Mine", skillButtons: ["plan"] });
  // The second spelling of the same name comes from another computer.
  for (const name of ["Bu\u0308ro", "B\u00fcro"]) {
    // The first round sends "u" with the combining mark U+0308, the second the single letter
    // U+00FC. They must end up as one project under the first spelling.
    await addLocal(server, { folderPath: join(folder, name) });
  }
  // The stored name "Mine" wins over "New" from the body, while the preset from the body replaces
  // the old one. Being added last also puts this project first.
  await addLocal(server, { folderPath: site, name: "New", preset: "minimal" });
  const [first, second] = config.workspaces;
  assert.partialDeepStrictEqual(first, { name: "Mine", skillButtons: ["plan"], preset: "minimal" });
  assert.deepEqual([second?.name, config.workspaces.length], ["Bu\u0308ro", 2]);
});

test("a folder named with a blank at its end is opened itself, also after a restart", {
  skip: process.platform === "win32" && "Windows drops such a blank",
}, async (t) => {
  const server = await runServer(t);
  const { config, folder } = server;
  const path = join(folder, "Clients ");
  await mkdir(path);
  // The id is that of the path with its blank, so the path can't have been trimmed on the way.
  assert.equal(
    (await addLocal(server, { folderPath: path })).body["activeId"],
    workspaceIdForPath(path),
  );
  // Where no folder is named so, the blank was typed by mistake.
  await addLocal(server, { folderPath: join(folder, "New ") });
  const again = await buildWorkspaceInfos(
    JSON.parse(await readFile(config.configPath, "utf8")).workspaces,
    folder,
  );
  // The latest addition stands first, so "New" precedes "Clients". Only the names lose the blank,
  // and the path of "Clients " keeps it.
  const listed = again.slice(0, 2).map((project) => [project.path, project.name]);
  assert.deepEqual(listed, [
    [join(folder, "New"), "New"],
    [path, "Clients"],
  ]);
  assert.ok(!existsSync(join(folder, "Clients")));
});

test("a project that was moved, with a link in its place, is added again by either path", async (t) => {
  const server = await runServer(t);
  const { config, site, folder } = server;
  const id = config.workspaces[0]?.id;
  const moved = join(folder, "moved");
  await rename(site, moved);
  // A junction needs no special rights on Windows, and other platforms ignore the type.
  await symlink(moved, site, "junction");
  // Both paths now lead to one folder. Either must find the project with its old id and path,
  // although the real path is now "moved".
  for (const folderPath of [site, moved]) {
    assert.equal((await addLocal(server, { folderPath })).body["activeId"], id);
    assert.partialDeepStrictEqual(config.workspaces, [{ id, path: site }]);
    assert.equal(config.workspaces.length, 1);
  }
  await server.ask(`DELETE /workspaces/${id}`, { as: "host" });
  // No entry is left to match after the removal, so the old id can only come from the audit log
  // kept under the path of site.
  assert.equal((await addLocal(server, { folderPath: site })).body["activeId"], id);
});

test("a folder that can't be a project is refused, and nothing is made", async (t) => {
  const server = await runServer(t);
  const { config, folder, site, ask } = server;
  const machine = join(folder, "machine");
  await mkdir(machine, { recursive: true });
  await symlink(machine, join(folder, "link"));
  await writeFile(join(folder, "file"), "");
  for (const [body, status, code] of [
    [{ folderPath: " " }, 400, "invalid_payload"],
    [{ folderPath: folder }, 400, "folder_holds_plenvos_folders"],
    [{ folderPath: join(folder, "link", "new") }, 400, "folder_holds_plenvos_folders"],
    [{ folderPath: join(folder, "none"), check: true }, 404, "folder_not_found"],
    [{ folderPath: join(folder, "file") }, 404, "folder_not_found"],
    [{ folderPath: join(folder, "nul\0") }, 404, "folder_not_found"],
  ] as const) {
    const refused = await addLocal(server, body);
    assert.deepEqual([refused.status, refused.body["code"]], [status, code], JSON.stringify(body));
  }
  assert.deepEqual(
    [existsSync(join(machine, "new")), existsSync(join(folder, "none"))],
    [false, false],
  );
  const checked = await addLocal(server, { folderPath: site, check: true });
  assert.deepEqual(checked.body, { ok: true });
  assert.equal(config.workspaces.length, 1);

  config.readOnly = true;
  // This folder was refused above for another reason, so "read_only" shows that the write is
  // stopped before the folder is looked at.
  assert.equal((await addLocal(server, { folderPath: folder })).body["code"], "read_only");
  const body = { folderPath: join(folder, "site") };
  // The repository route only reads, so it still answers.
  assert.equal((await ask("POST /workspaces/local/repository", { as: "host", body })).status, 200);
});

// EIO stands for the errors without a code of their own here: it passes through unchanged.
for (const [errno, code] of [
  ["EACCES", "folder_not_allowed"],
  ["EBUSY", "folder_busy"],
  ["ENOTDIR", "folder_not_found"],
  ["EIO", "EIO"],
]) {
  test(`${errno} from the system is answered as ${code}`, () => {
    const error = Object.assign(new Error("The system's words"), { code: errno });
    assert.equal(errorCodeOf(folderAccessError(error)), code);
  });
}
