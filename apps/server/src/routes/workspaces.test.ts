/*
 * Changes the list of workspaces through the host's routes and checks the traces of each change:
 * the answer, the live `config.workspaces`, the saved config file, the audit log and, where one
 * takes part, the engine's requests. Most tests start from `withProject`, whose helpers share one
 * server and its first workspace. Several edit the live config directly to set up a state, so the
 * order of those edits and the requests matters.
 */
import assert from "node:assert/strict";
import { existsSync } from "node:fs";
import { mkdir, readFile, realpath, rename, rm, symlink, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { test } from "node:test";
import type { WorkspaceInfo } from "../core/config/workspace-info.ts";
import { startRecordingEngine } from "../core/engine-client/testing/recording-engine.ts";
import { publishedFieldsByPath, rememberPublished } from "../core/state/published-artifacts.ts";
import { onWorkspaceListChange } from "../core/workspaces/registry.ts";
import { ombrelayRuntimeConfigFilePath } from "../engine/configuration/file.ts";
import { runServer } from "../testing/running-server.ts";

/**
 * Stands for a remote workspace. Tests put this same object into their server's list, so a test
 * that changed its fields would affect the others.
 */
const far: WorkspaceInfo = {
  id: "rem_far",
  name: "Far",
  path: "/far",
  preset: "remote",
  workspaceType: "remote",
};

/** A server with one project, and a function that changes a workspace. */
async function withProject(...[t, settings]: Parameters<typeof runServer>) {
  const server = await runServer(t, settings);
  const { config, ask } = server;
  // The live entry and not a copy: tests give it a `baseUrl` or look at its fields to reach what
  // the server works with.
  const project = config.workspaces[0] as WorkspaceInfo;
  // Gives the error code if the answer has one and the status otherwise, so one comparison covers
  // both, such as 200 or "folder_not_found".
  const change = async (field: string, body: object, id = project.id) => {
    const answer = await ask(`PATCH /workspaces/${id}/${field}`, { as: "host", body });
    return answer.body["code"] ?? answer.status;
  };
  // Reads the file anew each time, and rejects with ENOENT as long as nothing has been saved.
  const stored = async () => JSON.parse(await readFile(config.configPath, "utf8"));
  const lastAudit = async () => {
    const { body } = await ask(`GET /workspace/${project.id}/audit?limit=1`);
    return (body["items"] as { action: string; summary: string }[])[0];
  };
  return { ...server, project, change, stored, lastAudit };
}

test("a new name is stored, announced and logged, and can be taken away again", async (t) => {
  const { config, project, change, stored, lastAudit } = await withProject(t);
  let changes = 0;
  // Counts only changes of this server's config. The call returns the function that ends the
  // listening, which `t.after` runs when the test is over.
  t.after(onWorkspaceListChange((changed) => void (changes += changed === config ? 1 : 0)));

  assert.equal(await change("display-name", { displayName: " Home page " }), 200);
  const named = { id: project.id, name: "Home page", displayName: "Home page" };
  assert.partialDeepStrictEqual((await stored()).workspaces, [named]);
  const summary = "Updated workspace display name to Home page";
  assert.partialDeepStrictEqual(await lastAudit(), { action: "workspace.rename", summary });

  // An empty name removes `displayName`, while `name` keeps the last one given. The 2 counts one
  // announcement for each request.
  await change("display-name", { displayName: "" });
  const [{ name, displayName }] = (await stored()).workspaces;
  assert.deepEqual([name, displayName, changes], ["Home page", undefined, 2]);
});

test("a project's other folders must be there, unless it has them already", async (t) => {
  const { config, project, folder, change, stored } = await withProject(t);
  const docs = join(folder, "docs");
  const foldersAre = async () => (await stored()).workspaces[0].extraFolders;
  const isOpenToEngine = async () => {
    const text = await readFile(ombrelayRuntimeConfigFilePath(config), "utf8");
    return `${docs}/*` in JSON.parse(text).permission.external_directory;
  };
  await mkdir(docs);
  // Three entries come down to one: the project's own path is left out, and `docs` with a slash at
  // its end is the same folder again.
  assert.equal(await change("folders", { extraFolders: [docs, project.path, `${docs}/`] }), 200);
  assert.deepEqual(await foldersAre(), [docs]);
  assert.equal(await isOpenToEngine(), true);

  await rm(docs, { recursive: true });
  const gone = join(folder, "gone");
  // `docs` no longer exists either, but the project has it already. The refusal is due to `gone`,
  // as the next request shows by sending `docs` alone.
  assert.equal(await change("folders", { extraFolders: [docs, gone] }), "folder_not_found");
  assert.equal(await change("folders", { extraFolders: [docs] }), 200);
  assert.deepEqual(await foldersAre(), [docs]);
  assert.equal(await change("folders", { extraFolders: [] }), 200);
  // An empty list is stored as no field at all.
  assert.equal(await foldersAre(), undefined);
  assert.equal(await isOpenToEngine(), false);
});

test("adding the repository around a project answers the question about it for good", async (t) => {
  // This server is started for its folder, which becomes the repository. The one under test serves
  // "app" inside it.
  const repository = await runServer(t);
  const root = repository.site;
  await mkdir(join(root, ".git"));
  await mkdir(join(root, "app"));
  const { change, stored } = await withProject(t, { options: { workspaces: [join(root, "app")] } });
  const isAnswered = async () => (await stored()).workspaces[0].repositoryNoteDismissed;
  await change("folders", { extraFolders: [root] });
  assert.equal(await isAnswered(), true);
  await change("folders", { extraFolders: [] });
  // Taking the folder away again doesn't reopen the question. An explicit `dismissed: false` does,
  // and is stored by dropping the field.
  assert.equal(await isAnswered(), true);
  await change("repository-note", { dismissed: false });
  assert.equal(await isAnswered(), undefined);
});

test("a change that makes no sense is refused", async (t) => {
  const { config, project, folder, change, stored } = await withProject(t);
  config.workspaces.push(far);
  // The codes tell the kinds of mistake apart: a list of buttons with a duplicate or a value that
  // is no list is an invalid payload, while an overlong name has a code of its own.
  for (const [field, body, code] of [
    ["folders", { extraFolders: [" "] }, "invalid_payload"],
    ["folders", { extraFolders: [join(folder, "machine")] }, "folder_holds_plenvos_folders"],
    ["skill-buttons", { skillButtons: ["plan", "plan"] }, "invalid_payload"],
    ["skill-buttons", { skillButtons: ["a".repeat(65)] }, "invalid_skill_name"],
    ["skill-buttons", { skillButtons: "plan" }, "invalid_payload"],
    ["repository-note", { dismissed: "yes" }, "invalid_payload"],
  ] as const) {
    assert.equal(await change(field, body), code, JSON.stringify(body));
  }
  // Holds a valid value for each of the three fields, so a refusal can only be due to the
  // workspace being remote.
  const made = { extraFolders: [], skillButtons: [], dismissed: true };
  for (const field of ["folders", "skill-buttons", "repository-note"]) {
    assert.equal(await change(field, made, far.id), "invalid_payload", `${field} of a remote one`);
  }
  assert.equal(await change("display-name", {}, "unknown"), "workspace_not_found");
  // None of the refused button lists has reached the live entry.
  assert.equal(project.skillButtons, undefined);

  assert.equal(await change("skill-buttons", { skillButtons: ["plan", "Ship_it"] }), 200);
  assert.deepEqual((await stored()).workspaces[0].skillButtons, ["plan", "Ship_it"]);
});

test("a workspace is activated for this run, or for good", async (t) => {
  const { config, ask, project, stored, lastAudit } = await withProject(t);
  // Put in front, so that the project isn't the active workspace and the activation has something
  // to change.
  config.workspaces.unshift(far);
  const activate = async (query = "", body?: object) =>
    (await ask(`POST /workspaces/${project.id}/activate${query}`, { as: "host", body })).body;

  const active = { activeId: project.id, workspace: { path: project.path } };
  assert.partialDeepStrictEqual(await activate(), { ...active, persisted: false });
  assert.deepEqual(config.workspaces, [project, far]);
  // The new order is in memory only, as nothing has been saved yet and there is no file.
  await assert.rejects(stored(), { code: "ENOENT" });
  assert.partialDeepStrictEqual(await lastAudit(), { action: "workspace.activate" });

  assert.equal((await activate("?persist=maybe"))["code"], "invalid_query");
  // The wish to save can come in the body as well as in the query.
  assert.equal((await activate("", { persist: true }))["persisted"], true);
  assert.equal((await stored()).workspaces.length, 2);
  config.readOnly = true;
  assert.equal((await activate("?persist=1"))["code"], "read_only");
  // The query wins over the body, so nothing is to be saved, and a read-only server allows that.
  // The request before wanted saving and was refused.
  assert.equal((await activate("?persist=0", { persist: true }))["persisted"], false);
});

test("a forgotten project keeps its folder, and the server no longer serves it", async (t) => {
  const { config, ask, folder, site, project, stored } = await withProject(t);
  config.workspaces.push(far);
  // A root that was not given for the project, to see that it outlives the removal.
  config.authorizedRoots.push(folder);
  // The id is accepted with "rem_" in front of it too. The project goes, and `far`, whose own id
  // begins that way, stays.
  const { body } = await ask(`DELETE /workspaces/rem_${project.id}`, { as: "host" });
  const list = [{ id: far.id }];
  const told = { ok: true, deleted: true, activeId: far.id, items: list, workspaces: list };
  assert.partialDeepStrictEqual(body, told);
  assert.partialDeepStrictEqual(await stored(), { workspaces: list, authorizedRoots: [folder] });
  assert.equal((await ask(`DELETE /workspaces/${project.id}`, { as: "host" })).status, 404);
  assert.ok(existsSync(site));
});

test("a change that can't be saved is taken back, and works once the file can be written", async (t) => {
  const { config, ask, project, folder, change } = await withProject(t);
  const listed = async () => (await ask("GET /workspaces", { as: "host" })).body["items"];
  const before = await listed();
  const forget = () => ask(`DELETE /workspaces/${project.id}`, { as: "host" });
  const add = { as: "host", body: { folderPath: join(folder, "other") } } as const;

  // A file that can't be parsed makes the save fail. Removing, adding and renaming are each tried
  // against it, and the list must then equal `before`, so the change in memory has been undone
  // too.
  await writeFile(config.configPath, "no JSON");
  assert.equal((await forget()).status, 422);
  assert.equal((await ask("POST /workspaces/local", add)).status, 422);
  assert.equal(await change("display-name", { displayName: "Other" }), "invalid_json");
  assert.deepEqual(await listed(), before);

  // A missing file is no obstacle, unlike a broken one: the same removal now works.
  await rm(config.configPath);
  assert.partialDeepStrictEqual((await forget()).body, { deleted: true, items: [] });
});

test("a removed project's chats and connectors stop, and its scratch folder goes", async (t) => {
  const { config, ask, folder, project } = await withProject(t);
  const { baseUrl, asked } = await startRecordingEngine(t, {
    "GET /session/status": { ses_1: { type: "busy" }, ses_2: { type: "idle" } },
    "POST /instance/dispose": true,
  });
  Object.assign(project, { baseUrl });
  // Marks the engine's instance for this folder as begun, which the removal must undo, as `has`
  // shows below.
  config.engineInstances.begin(baseUrl, project.path);
  // Leaves out the GET requests, by which the server finds out which chats are busy.
  const stopped = () =>
    asked.map(({ request }) => request).filter((request) => request.startsWith("POST"));
  const scratch = join(folder, "scratch", project.id);
  await mkdir(scratch, { recursive: true });
  Object.assign(config, { scratchRoot: join(folder, "scratch") });
  await ask(`DELETE /workspaces/${project.id}`, { as: "host" });
  assert.equal(existsSync(scratch), false);
  assert.equal(config.engineInstances.has(project), false);
  // Only the busy chat is stopped, and before its instance is disposed of. The idle `ses_2` gets
  // no request.
  assert.deepEqual(stopped(), ["POST /session/ses_1/abort", "POST /instance/dispose"]);
});

test("a removed project whose folder leads to another one by now leaves that one's pages known", async (t) => {
  const { config, ask, folder, project } = await withProject(t);
  // Pages are remembered under the folder's real path, which can differ from the project's path
  // where a temporary folder is itself behind a link.
  const workspace = await realpath(project.path);
  const page = { organisation: "", workspace, relativePath: "news.html", keyPath: "news.html" };
  const version = { id: "a", link: "https://example.com/a/a", version: 1, access: "org" };
  assert.ok(await rememberPublished(config, page, version, Buffer.from("News")));
  const moved = join(folder, "moved");
  // From here on two entries lead to the same folder, one directly and one through the link.
  await symlink(workspace, moved);
  config.workspaces.push({ ...project, id: "ws_moved", path: moved });
  config.authorizedRoots.push(moved);
  // The order is the point. When the linked entry goes, the project still serves the folder and
  // its page stays known (1). When the project goes too, the page is forgotten (0).
  for (const { id, known } of [
    { id: "ws_moved", known: 1 },
    { id: project.id, known: 0 },
  ]) {
    assert.equal((await ask(`DELETE /workspaces/${id}`, { as: "host" })).status, 200);
    assert.equal((await publishedFieldsByPath(config, workspace)).size, known);
  }
});

test("a project's engine reads what has changed when the project becomes the active one", async (t) => {
  const { config, ask, change, project } = await withProject(t);
  const { baseUrl, asked } = await startRecordingEngine(t, { "POST /instance/dispose": true });
  Object.assign(project, { baseUrl });
  // Even an empty list of folders leaves the engine with something to read again, but the reload
  // waits for the activation.
  await change("folders", { extraFolders: [] });
  config.workspaces.unshift(far);
  const reloads = () => asked.filter(({ request }) => request.includes("dispose")).length;
  // The first activation reloads once. The second finds nothing new to read, so the count stays at
  // 1 instead of rising to 2.
  for (const count of [1, 1]) {
    await ask(`POST /workspaces/${project.id}/activate`, { as: "host" });
    assert.equal(reloads(), count);
  }
});

test("the list hides every secret, but gives the host its engine's credentials", async (t) => {
  const { ask, config, site, folder } = await runServer(t, {
    options: { opencodeUsername: "engine-user", opencodePassword: "engine-secret" },
    config: { scratchRoot: "/scratch" },
  });
  config.workspaces.push({
    id: "rem_1",
    name: "Far",
    path: "/far",
    preset: "remote",
    workspaceType: "remote",
    ombrelayToken: "remote-secret",
  });
  // Makes the folder above the project a repository, which the list then reports as
  // `largerRepository`.
  await mkdir(join(folder, ".git"));

  const { body: list } = await ask("GET /workspaces");
  const [project, far] = config.workspaces;
  assert.partialDeepStrictEqual(list, {
    activeId: project?.id,
    items: [
      {
        scratchPath: join("/scratch", String(project?.id)),
        largerRepository: { root: folder, homeOrDriveRoot: false },
        opencode: { directory: site },
      },
      { id: far?.id, path: "/far" },
    ],
  });
  // Both the engine's password and the remote token contain "secret", so one pattern finds either
  // of them in any field.
  assert.doesNotMatch(JSON.stringify([list, (await ask("GET /status")).body]), /secret/);

  // The host's token in this header is what makes the difference to the request above.
  const headers = { "x-ombrelay-host-token": "host-token" };
  const { body: forHost } = await ask("GET /workspaces", { headers });
  const credentials = { username: "engine-user", password: "engine-secret" };
  // The empty object accepts whatever the remote entry holds. The next line makes sure that its
  // token stays hidden even from the host.
  assert.partialDeepStrictEqual(forHost, { items: [{ opencode: credentials }, {}] });
  assert.doesNotMatch(JSON.stringify(forHost), /remote-secret/);
});

test("a project whose folder is away is listed as missing until it is back", async (t) => {
  const { ask, site, folder } = await runServer(t);
  // The field is absent for a folder that is there, which counts as false here.
  const isMissing = async () => {
    const { items } = (await ask("GET /workspaces")).body as { items: { missing?: true }[] };
    return items[0]?.missing ?? false;
  };
  await rename(site, join(folder, "away"));
  assert.equal(await isMissing(), true);
  // Moving the folder back is enough: the state is found out anew for each listing, without a
  // restart or a change to the list.
  await rename(join(folder, "away"), site);
  assert.equal(await isMissing(), false);
});
