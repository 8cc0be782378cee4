/*
 * Checks how a request's workspace id becomes a workspace it may act on: the folder must lie below
 * an authorized root, a remote workspace passes as recorded but gives no local folder, and the
 * repair runs a single time. The last test covers the choice of the engine's configuration file
 * and who may use the global one. Configurations are loaded from a real `server.json` in a
 * temporary folder.
 */
import assert from "node:assert/strict";
import { mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { after, before, test } from "node:test";
import { resolveServerConfig } from "../../start/configuration.ts";
import {
  assertGlobalOpencodeConfigAllowed,
  createWorkspaceResolver,
  isAuthorizedRoot,
  localFolderOf,
  normalizeOpencodeScope,
  resolveOpencodeConfigFilePath,
  resolveWorkspaceWithoutBootstrap,
} from "./resolve.ts";

let folder = "";
before(async () => {
  folder = await mkdtemp(join(tmpdir(), "resolve-"));
  // Puts the member's global engine configuration inside the temporary folder, so the last test
  // doesn't touch the real one.
  process.env["OMBRELAY_CONTENT_ROOT"] = folder;
});
after(() => rm(folder, { recursive: true }));

/**
 * Each call overwrites the same file. The tests run one after another and keep the loaded
 * configuration, so this does no harm.
 */
async function serverOf(workspaces: object[], authorizedRoots = ["/data"]) {
  const configPath = join(folder, "server.json");
  await writeFile(configPath, JSON.stringify({ workspaces, authorizedRoots }));
  return resolveServerConfig({ workspaces: [], configPath }, {});
}

// `/database` begins with the text `/data` but lies beside it, so the comparison needs the
// separator. `/data/../etc` is resolved to `/etc` first. The root `/` already ends in a separator,
// and adding a second would match nothing. With no roots nothing is served.
for (const { path, roots, served } of [
  { path: "/data", roots: ["/data"], served: true },
  { path: "/data/site/docs", roots: ["/other", "/data/site/"], served: true },
  { path: "/database", roots: ["/data"], served: false },
  { path: "/data/../etc", roots: ["/data"], served: false },
  { path: "/etc", roots: ["/"], served: true },
  { path: "/etc", roots: [], served: false },
]) {
  test(`${path} is ${served ? "served" : "refused"} below ${JSON.stringify(roots)}`, () => {
    assert.equal(isAuthorizedRoot(path, roots), served);
  });
}

test("a project is served from its folder, and only where the server may", async () => {
  const config = await serverOf([
    { id: "ws_in", path: "/data/site" },
    { id: "ws_out", path: "/home/m" },
  ]);
  // The lookup accepts surrounding spaces and a `rem_` prefix before the recorded id.
  const workspace = resolveWorkspaceWithoutBootstrap(config, " rem_ws_in ");
  assert.equal(localFolderOf(workspace), "/data/site");
  // Strict comparison is by identity: the caller gets a copy, so changing it leaves the server's
  // list alone.
  assert.notEqual(workspace, config.workspaces[0]);
  assert.throws(() => resolveWorkspaceWithoutBootstrap(config, "ws_out"), {
    status: 403,
    code: "workspace_unauthorized",
  });
  assert.throws(() => resolveWorkspaceWithoutBootstrap(config, "ws_none"), {
    status: 404,
    code: "workspace_not_found",
  });
});

test("a remote workspace is answered as recorded, and lends no folder of this computer", async () => {
  // `/etc` is outside the authorized roots and still resolves, because the roots aren't applied to
  // remote workspaces. `localFolderOf` is what keeps such a path from being used on this disk.
  for (const path of ["", "/etc", "D:\\site"]) {
    const config = await serverOf([{ id: "rem_1", workspaceType: "remote", path }]);
    const workspace = await createWorkspaceResolver()(config, "rem_1");
    assert.deepEqual(workspace, config.workspaces[0]);
    assert.throws(() => localFolderOf(workspace), { code: "workspace_unauthorized" });
  }
});

test("the repair runs once, when a project is first resolved", async (t) => {
  const config = await serverOf([
    { id: "rem_1", workspaceType: "remote" },
    { id: "ws_1", path: "/data/site" },
  ]);
  const repair = t.mock.fn(async () => {});
  const resolveWorkspace = createWorkspaceResolver({ repair });

  // A remote workspace must not use up the one repair.
  await resolveWorkspace(config, "rem_1");
  assert.equal(repair.mock.callCount(), 0);
  // Both calls overlap. The promise is stored before the first wait, so the second call waits for
  // the same repair and starts none.
  await Promise.all([resolveWorkspace(config, "ws_1"), resolveWorkspace(config, "ws_1")]);
  assert.equal(repair.mock.callCount(), 1);
});

test("the member's global configuration file is for the app's own window", async () => {
  const scope = normalizeOpencodeScope(" GLOBAL ");
  // Neither global file exists yet, so the answer is where a new one would go.
  assert.equal(await resolveOpencodeConfigFilePath(scope, "/data"), join(folder, "opencode.jsonc"));
  await writeFile(join(folder, "opencode.json"), "{}");
  assert.equal(await resolveOpencodeConfigFilePath(scope, "/data"), join(folder, "opencode.json"));

  const request = new Request("http://127.0.0.1/", { headers: { "x-brivane-member": "guess" } });
  assert.throws(() => assertGlobalOpencodeConfigAllowed(scope, request), { code: "forbidden" });
  // Any text other than "global" means the project's scope, where the same request passes without
  // a member key.
  assertGlobalOpencodeConfigAllowed(normalizeOpencodeScope("anything"), request);
});
