/*
 * Checks how command line, environment, server.json and defaults are merged into one
 * configuration, and which workspaces and authorized roots come out. Most tests go through
 * startWith, which writes the given file into a shared temporary folder and then resolves the
 * configuration from it. The later tests call resolveServerConfig directly where they pass known
 * projects, which the command line has no option for. Because they share one server.json, the
 * tests rely on running one after another.
 */
import assert from "node:assert/strict";
import { mkdir, mkdtemp, realpath, rm, symlink, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join, relative } from "node:path";
import { after, before, test } from "node:test";
import { workspaceIdForPath } from "@ombrelay/foundation/workspaces/ids";
import type { ServerConfig } from "../core/config/server-config.ts";
import { parseCliArgs } from "./command-line.ts";
import { resolveServerConfig } from "./configuration.ts";

let root = "";
before(async () => {
  // The temporary folder can itself lie behind a link, as on macOS. Its real path is taken so that
  // the paths expected below equal resolved ones.
  root = await realpath(await mkdtemp(join(tmpdir(), "configuration-")));
  for (const name of ["server", "site", "docs"]) await mkdir(join(root, name));
});
after(() => rm(root, { recursive: true }));

type Given = { args?: string[]; env?: Record<string, string>; file?: object };

/**
 * Writes server.json anew on each call, as {} when no file is given, so nothing from an earlier
 * test carries over. The environment is passed in explicitly, which keeps the variables of the
 * machine running the tests out of the result.
 */
async function startWith({ args = [], env = {}, file = {} }: Given) {
  await writeFile(join(root, "server", "server.json"), JSON.stringify(file));
  return resolveServerConfig(parseCliArgs(args), { OMBRELAY_MACHINE_ROOT: root, ...env });
}

test("a server that is told nothing is closed to the network and guarded by new tokens", async () => {
  // The folder "new" is not created beforehand, so this start has no server.json to read, while
  // the second one finds an empty object.
  const first = await resolveServerConfig(parseCliArgs([]), {
    OMBRELAY_MACHINE_ROOT: join(root, "new"),
  });
  const second = await startWith({});
  // Tokens and start time differ on each run, so they are taken out before the rest is compared
  // with fixed values.
  const { token, hostToken, startedAt, engineInstances: _, mcpTries: __, ...rest } = first;
  // Four different values show that the client and host tokens differ from each other and that
  // neither is the same in both runs.
  assert.equal(new Set([token, hostToken, second.token, second.hostToken]).size, 4);
  assert.ok(startedAt <= performance.now());
  // The round trip through JSON drops fields that are undefined, which a strict comparison would
  // otherwise report.
  assert.deepEqual(JSON.parse(JSON.stringify(rest)), {
    host: "127.0.0.1",
    port: 8787,
    tokenSource: "generated",
    hostTokenSource: "generated",
    configPath: join(root, "new", "server", "server.json"),
    approval: { mode: "manual", timeoutMs: 30_000 },
    corsOrigins: [],
    workspaces: [],
    authorizedRoots: [],
    readOnly: false,
    logFormat: "pretty",
    logRequests: true,
  });
});

/**
 * A command line value goes before the environment, then the file, then the default. Unreadable
 * values differ by source: "--port x" leaves the file's 3 in force, while "80x" in OMBRELAY_PORT
 * gives the default 8787 although the file says 3.
 */
const cases: (Given & { gives: Partial<ServerConfig> })[] = [
  {
    args: ["--port", "1", "--token", "a", "--cors", "http://a, http://b,"],
    env: { OMBRELAY_PORT: "2", OMBRELAY_TOKEN: "b", OMBRELAY_HOST_TOKEN: "b" },
    file: { port: 3, token: "c", hostToken: "c", corsOrigins: ["http://c"] },
    gives: {
      port: 1,
      token: "a",
      tokenSource: "cli",
      hostToken: "b",
      hostTokenSource: "env",
      corsOrigins: ["http://a", "http://b"],
    },
  },
  // An empty address would open the server to the network.
  {
    args: ["--host", ""],
    env: { OMBRELAY_HOST: " " },
    file: { host: "" },
    gives: { host: "127.0.0.1" },
  },
  { args: ["--host", " "], file: { host: "::1" }, gives: { host: "::1" } },
  { args: ["--token", ""], file: { token: "c" }, gives: { token: "c", tokenSource: "file" } },
  { args: ["--port", "", "--port", "x"], file: { port: 3 }, gives: { port: 3 } },
  { args: ["--port=1", "stray", "--unknown"], file: { port: 3 }, gives: { port: 3 } },
  { args: ["--port", "0"], file: { port: 3 }, gives: { port: 0 } },
  { env: { OMBRELAY_PORT: "80x" }, file: { port: 3 }, gives: { port: 8787 } },
  {
    args: ["--approval", "AUTO"],
    file: { approval: { mode: "auto", timeoutMs: 5 } },
    gives: { approval: { mode: "auto", timeoutMs: 5 } },
  },
  {
    env: { OMBRELAY_APPROVAL_MODE: "AUTO", OMBRELAY_APPROVAL_TIMEOUT_MS: "7" },
    file: { approval: { mode: "auto", timeoutMs: 5 } },
    gives: { approval: { mode: "manual", timeoutMs: 7 } },
  },
  {
    env: { OMBRELAY_READONLY: "on", OMBRELAY_LOG_REQUESTS: "on" },
    file: { readOnly: true, logRequests: false },
    gives: { readOnly: false, logRequests: true },
  },
  {
    env: { OMBRELAY_READONLY: "YES", OMBRELAY_LOG_REQUESTS: "maybe" },
    file: { logRequests: false },
    gives: { readOnly: true, logRequests: false },
  },
  { env: { OMBRELAY_READONLY: "" }, file: { readOnly: true }, gives: { readOnly: true } },
  {
    args: ["--no-log-requests", "--log-requests", "--read-only"],
    gives: { logRequests: true, readOnly: true },
  },
  { args: ["--log-format", "JSON"], gives: { logFormat: "JSON" } },
  {
    env: { OMBRELAY_LOG_FORMAT: "xml" },
    file: { logFormat: " Json" },
    gives: { logFormat: "json" },
  },
  { args: ["--token", "--read-only"], gives: { token: "--read-only", readOnly: false } },
];
for (const { gives, ...given } of cases) {
  test(`${JSON.stringify(given)} gives ${JSON.stringify(gives)}`, async () => {
    const config = await startWith(given);
    // Laying the expected fields over the result must change nothing. Fields that a case does not
    // name are not checked.
    assert.deepEqual({ ...config, ...gives }, config);
  });
}

test("relative folders are the current folder's on a command line, the file's in the file", async () => {
  const [site, docs] = [join(root, "site"), join(root, "docs")];
  // These paths start from the folder of server.json, which is root/server, so ".." is root
  // itself. The slash at the end of "../docs/" is gone in the result.
  const file = { workspaces: [{ path: "../site" }], authorizedRoots: ["..", "../docs/"] };
  const fromFile = await startWith({ file });
  assert.deepEqual(
    fromFile.workspaces.map(({ path }) => path),
    [site],
  );
  assert.deepEqual(fromFile.authorizedRoots, [root, docs]);

  const here = relative(process.cwd(), docs);
  // In the first case the command line replaces the environment's list, so root does not appear.
  // The second shows that the variable is split at commas and that blanks around a path are
  // dropped.
  const named = [
    { args: ["--workspace", here, "--workspace", site], env: { OMBRELAY_WORKSPACES: root } },
    { env: { OMBRELAY_WORKSPACES: `${here}, ${site}` } },
  ];
  for (const given of named) {
    const { workspaces, authorizedRoots } = await startWith(given);
    assert.deepEqual(
      workspaces.map(({ path }) => path),
      [docs, site],
    );
    assert.deepEqual(authorizedRoots, [docs, site]);
  }
});

test("a folder the server is started with is served, whatever an earlier run wrote down", async () => {
  const file = { authorizedRoots: ["../site"] };
  const config = await startWith({ args: ["--workspace", join(root, "docs")], file });
  // The root from the file stays and comes first; the folder from the command line is added behind
  // it.
  assert.deepEqual(config.authorizedRoots, [join(root, "site"), join(root, "docs")]);
});

test("a folder that is given or listed twice is one workspace", async () => {
  const site = join(root, "site");
  // The same folder is recognised with a slash at its end, and also when the second entry in the
  // file has an id of its own.
  for (const given of [
    { args: ["--workspace", site, "--workspace", `${site}/`] },
    { file: { workspaces: [{ path: site }, { id: "ws_again", path: site }] } },
  ]) {
    assert.equal((await startWith(given)).workspaces.length, 1);
  }
});

test("a folder given by its path keeps what the file says of it", async () => {
  const stored = { id: "ws_kept", name: "My site", extraFolders: ["/data"], skillButtons: ["a"] };
  // The stored entry is the file's first, but its folder is named second here. It is expected at
  // index 1, so the order is the command line's.
  const config = await startWith({
    args: ["--workspace", join(root, "docs"), "--workspace", join(root, "site")],
    file: { workspaces: [{ ...stored, path: "../site/" }] },
  });
  assert.equal(config.workspaces.length, 2);
  assert.deepEqual({ ...config.workspaces[1], ...stored }, config.workspaces[1]);
});

test("a project whose folder was moved, with a link in its place, keeps its id and path", async () => {
  const [old, moved] = [join(root, "at-home"), join(root, "in-the-cloud")];
  await mkdir(moved);
  // The type "junction" matters on Windows, where such a link needs no special rights. Other
  // systems ignore it.
  await symlink(moved, old, "junction");
  // The id is derived from the old path. Following the link to the new folder and deriving it from
  // there would give the project another id.
  const id = workspaceIdForPath(old);
  // The old path may be known from the file, from the caller or from both, and the last case has
  // the two disagree on it. Each time the id and path from before the move must come out.
  for (const { known, stored } of [
    { known: [], stored: [{ id, path: old }] },
    { known: [{ id, path: old }], stored: [] },
    // As an earlier version stored it after the move.
    { known: [{ id, path: old }], stored: [{ id, path: moved }] },
  ]) {
    const configPath = join(root, "server", "server.json");
    await writeFile(configPath, JSON.stringify({ workspaces: stored }));
    const options = { configPath, workspaces: [old], knownProjects: known };
    const { workspaces, authorizedRoots } = await resolveServerConfig(options, {});
    assert.partialDeepStrictEqual(workspaces, [{ id, path: old }]);
    assert.ok(authorizedRoots.includes(old));
  }
});

test("only the desktop, which names its projects, also serves the remote workspaces", async () => {
  const remote = { id: "rem_1", workspaceType: "remote", ombrelayToken: "its token" };
  const args = ["--workspace", join(root, "site"), "--opencode-directory", "/srv"];
  // Without known projects, the folder on the command line is the one workspace: neither the
  // remote entry nor "../docs" from the file is served.
  const alone = await startWith({ args, file: { workspaces: [remote, { path: "../docs" }] } });
  assert.equal(alone.workspaces.length, 1);
  const { configPath } = alone;
  // An empty list is enough to bring the remote workspace in, so what counts is that knownProjects
  // is given. The file is still the one written by the call above.
  const options = { ...parseCliArgs(args), configPath, knownProjects: [] };
  const { workspaces } = await resolveServerConfig(options, {});
  assert.partialDeepStrictEqual(workspaces, [{ directory: "/srv" }, remote]);
  // The comparison above is partial and would let further entries pass, so the count shows that
  // "../docs" is still left out.
  assert.equal(workspaces.length, 2);
});

test("workspaces share the server's engine, but its password goes to no other machine", async () => {
  const elsewhere = { workspaceType: "remote", baseUrl: "http://10.0.0.5:4096" };
  const own = { path: "../docs", baseUrl: "http://127.0.0.1:5000", opencodePassword: "own" };
  const config = await startWith({
    args: ["--opencode-base-url", "http://127.0.0.1:4096", "--opencode-directory", "/srv"],
    env: { OMBRELAY_OPENCODE_USERNAME: "u", OMBRELAY_OPENCODE_PASSWORD: "p" },
    file: { workspaces: [{ path: "../site" }, own, elsewhere] },
  });
  const engines = config.workspaces.map((workspace) => [
    workspace.baseUrl,
    workspace.opencodeUsername,
    workspace.opencodePassword,
    workspace.directory,
  ]);
  // The first entry takes the engine's address and login. The second keeps its own address and
  // password and gets just the user name. The remote one gets no login at all. None has the
  // directory, although the command line names one.
  assert.deepEqual(engines, [
    ["http://127.0.0.1:4096", "u", "p", undefined],
    ["http://127.0.0.1:5000", "u", "own", undefined],
    ["http://10.0.0.5:4096", undefined, undefined, undefined],
  ]);
  // The directory does go to a workspace that is itself named on the command line.
  const args = ["--workspace", join(root, "site"), "--opencode-directory", "/srv"];
  assert.equal((await startWith({ args })).workspaces[0]?.directory, "/srv");
});
