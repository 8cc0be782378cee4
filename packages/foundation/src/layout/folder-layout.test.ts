/*
 * Pins where the app's folders and files lie on each system, for the normal app and the beta, and
 * which environment variables move them. A table of cases gives a system, variables and the
 * expected places; each case resolves a layout with `serverRoots`, flattens it with `placesOf` and
 * compares only the places it names. The tests after the table cover what single paths can't show:
 * separators, agreement between desktop and server, the kept layout of a running app, and an empty
 * home. Those last two change `process.env` and undo it afterwards.
 */
import assert from "node:assert/strict";
import { isAbsolute, resolve } from "node:path";
import { test } from "node:test";
import { IDENTITIES } from "../build/build-identity.ts";
import { importBuilt } from "../testing/import-built.ts";
import * as normalApp from "./folder-layout.ts";
import { ownFoldersEnv } from "./own-folders.ts";

/**
 * A second copy of the module under the beta's identity, loaded beside the normal one so that a
 * case can choose either.
 */
const betaApp = await importBuilt<typeof normalApp>("layout/folder-layout.ts", {
  DESKTOP_APP_IDENTITY: "beta",
});
const N = IDENTITIES.normal.appId;
const B = IDENTITIES.beta.appId;

/**
 * Platform and home are fixed here, so each layout can be resolved on any computer that runs the
 * tests.
 */
const systems = {
  linux: { platform: "linux", home: "/home/m" },
  mac: { platform: "darwin", home: "/Users/m" },
  windows: { platform: "win32", home: "C:\\Users\\m" },
} as const;

/**
 * Gives each tested path a short key for the table. `copySource` is null for the normal app, and
 * `?.` turns that into the undefined that a case can expect. `folders[2]` depends on the order of
 * that list: it has to be the folder that follows `XDG_CONFIG_HOME`.
 */
const placesOf = (roots: normalApp.Roots) => ({
  userData: roots.userData,
  machineRoot: roots.machineRoot,
  content: roots.content.root,
  agent: roots.agent.root,
  config: roots.server.configFile,
  runtimeDb: roots.server.runtimeDb,
  engineConfig: roots.server.runtimeConfigFile,
  tokens: roots.server.tokensFile,
  saved: roots.server.envFile,
  audit: roots.server.auditDir,
  orchestrator: roots.server.orchestratorDir,
  engineDb: roots.engine.db,
  logs: roots.desktop.logsDir,
  skillsElsewhere: roots.files.skillsElsewhere.folders[2],
  copiedMark: roots.copySource?.markFile,
  copiedDb: roots.copySource?.engine.dbCandidates[0],
});

/**
 * Places left out aren't checked, but one given as `undefined` is, since `Object.entries` still
 * lists its key.
 */
type Case = {
  on: keyof typeof systems;
  app?: typeof normalApp;
  env?: Record<string, string>;
  configPath?: string;
  places: Partial<ReturnType<typeof placesOf>>;
};

/**
 * Expected paths are written out in full, not joined, so a wrong separator fails as well. Where
 * several variables are set, the case shows which one wins or how far it reaches. With
 * `OMBRELAY_MACHINE_ROOT` at `D:\beta` and `LOCALAPPDATA` at `L:\Local`, the beta's machine root
 * is `D:\beta`, yet the normal app's mark is looked for below `L:\Local`, because
 * `resolveCopySource` passes on only the second variable. A value of blanks, in a variable or in
 * `configPath`, counts as not set.
 */
const cases: Record<string, Case> = {
  "Linux keeps everything in one folder": {
    on: "linux",
    places: {
      userData: `/home/m/.config/${N}`,
      machineRoot: `/home/m/.config/${N}`,
      content: `/home/m/.config/${N}/content`,
      config: `/home/m/.config/${N}/server/server.json`,
      runtimeDb: `/home/m/.config/${N}/server/runtime.sqlite`,
      engineDb: `/home/m/.config/${N}/engine/data/opencode/opencode.db`,
      logs: `/home/m/.config/${N}/logs`,
      copiedMark: undefined,
    },
  },
  "macOS too, but for the logs": {
    on: "mac",
    places: {
      userData: `/Users/m/Library/Application Support/${N}`,
      machineRoot: `/Users/m/Library/Application Support/${N}`,
      logs: null,
    },
  },
  "Windows lets only Your content roam": {
    on: "windows",
    places: {
      userData: `C:\\Users\\m\\AppData\\Roaming\\${N}`,
      machineRoot: `C:\\Users\\m\\AppData\\Local\\${N}`,
      content: `C:\\Users\\m\\AppData\\Roaming\\${N}\\content`,
      agent: `C:\\Users\\m\\AppData\\Local\\${N}\\agent`,
      config: `C:\\Users\\m\\AppData\\Local\\${N}\\server\\server.json`,
    },
  },
  "Windows with its folders moved": {
    on: "windows",
    env: { APPDATA: "R:\\Roaming", LOCALAPPDATA: "L:\\Local" },
    places: { userData: `R:\\Roaming\\${N}`, machineRoot: `L:\\Local\\${N}` },
  },
  "the beta on Linux copies from the normal app": {
    on: "linux",
    app: betaApp,
    places: {
      machineRoot: `/home/m/.config/${B}`,
      copiedMark: `/home/m/.config/${N}/owner.json`,
      copiedDb: `/home/m/.config/${N}/engine/data/opencode/opencode.db`,
    },
  },
  "the beta on macOS": {
    on: "mac",
    app: betaApp,
    places: {
      machineRoot: `/Users/m/Library/Application Support/${B}`,
      copiedMark: `/Users/m/Library/Application Support/${N}/owner.json`,
    },
  },
  "what moves the beta doesn't move the normal app": {
    on: "windows",
    app: betaApp,
    env: { OMBRELAY_MACHINE_ROOT: "D:\\beta", LOCALAPPDATA: "L:\\Local" },
    places: {
      userData: `C:\\Users\\m\\AppData\\Roaming\\${B}`,
      machineRoot: "D:\\beta",
      copiedMark: `L:\\Local\\${N}\\owner.json`,
    },
  },
  "a scratch run of the beta copies nothing": {
    on: "linux",
    app: betaApp,
    env: { OMBRELAY_USERDATA: "/tmp/scratch" },
    places: { userData: "/tmp/scratch", machineRoot: "/tmp/scratch", copiedMark: undefined },
  },
  "unless it names a scratch source": {
    on: "windows",
    app: betaApp,
    env: { OMBRELAY_USERDATA: "D:\\scratch", OMBRELAY_COPY_SOURCE_USERDATA: "D:\\source" },
    places: {
      copiedMark: "D:\\source\\owner.json",
      copiedDb: "D:\\source\\engine\\data\\opencode\\opencode.db",
    },
  },
  "a scratch run keeps its logs, and a blank variable moves nothing": {
    on: "mac",
    env: { OMBRELAY_USERDATA: " /tmp/scratch ", OMBRELAY_MACHINE_ROOT: "  " },
    places: { machineRoot: "/tmp/scratch", logs: "/tmp/scratch/logs" },
  },
  "the machine root's own variable wins over a scratch run's": {
    on: "windows",
    env: { OMBRELAY_USERDATA: "D:\\scratch", OMBRELAY_MACHINE_ROOT: "E:\\machine" },
    places: { userData: "D:\\scratch", machineRoot: "E:\\machine" },
  },
  "a moved configuration file takes its neighbours along": {
    on: "linux",
    env: { OMBRELAY_SERVER_CONFIG: "conf/server.json", OMBRELAY_MACHINE_ROOT: "/m" },
    places: {
      config: resolve("conf/server.json"),
      runtimeDb: resolve("conf/runtime.sqlite"),
      engineConfig: resolve("conf/runtime-opencode-config.json"),
      tokens: resolve("conf/tokens.json"),
      saved: "/m/server/env.json",
      audit: "/m/server/audit",
      orchestrator: "/m/server/orchestrator",
    },
  },
  "the file a server was started with wins over the variable": {
    on: "linux",
    env: { OMBRELAY_SERVER_CONFIG: "/other/server.json", OMBRELAY_TOKEN_STORE: "/t/tokens.json" },
    configPath: "/started/server.json",
    places: {
      config: "/started/server.json",
      runtimeDb: "/started/runtime.sqlite",
      tokens: "/t/tokens.json",
    },
  },
  "a moved runtime database takes only the engine's configuration along": {
    on: "linux",
    env: { OMBRELAY_RUNTIME_DB: "/db/r.sqlite", OMBRELAY_MACHINE_ROOT: "/m" },
    configPath: " ",
    places: {
      runtimeDb: "/db/r.sqlite",
      engineConfig: "/db/runtime-opencode-config.json",
      tokens: "/m/server/tokens.json",
    },
  },
  "only the audit folder expands the home": {
    on: "linux",
    env: { OMBRELAY_DATA_DIR: "~/d" },
    places: { audit: "/home/m/d/audit", orchestrator: "~/d" },
  },
  "the member's own engine folders are none of the app's": {
    on: "linux",
    env: { XDG_DATA_HOME: "/x/data", XDG_CONFIG_HOME: "/x/config" },
    places: {
      engineDb: `/x/config/${N}/engine/data/opencode/opencode.db`,
      skillsElsewhere: "/x/config/opencode/skills",
    },
  },
};

// `env` falls back to an empty object, which keeps the variables of the computer running the tests
// out of the result.
for (const [name, { on, app = normalApp, env = {}, configPath, places }] of Object.entries(cases)) {
  test(name, () => {
    const found = placesOf(app.serverRoots({ ...systems[on], env, configPath }));
    for (const [place, path] of Object.entries(places)) {
      // The comparison is strict, so the null for logs on macOS and the undefined for a copy
      // source that isn't there can't stand in for each other.
      assert.equal(found[place as keyof typeof found], path, place);
    }
  });
}

// The beta is used because its layout also holds the paths of the copy source.
test("a Windows layout made elsewhere is a Windows layout throughout", () => {
  const roots = betaApp.serverRoots({ ...systems.windows, env: {} });
  // A single forward slash anywhere in the layout would betray a path joined by the rules of the
  // system that runs the test.
  assert.doesNotMatch(JSON.stringify(roots), /\//);
  // The profile is what precedes the app data folder, found in any letter case:
  // `C:\Users\m\appdata\Roaming\A` is cut to `C:\Users\m`, and `AppData` is then added in its
  // usual spelling.
  assert.equal(
    betaApp.desktopRoots({ platform: "win32", userData: "C:\\Users\\m\\appdata\\Roaming\\A" })
      .windowsStartMenuPrograms,
    "C:\\Users\\m\\AppData\\Roaming\\Microsoft\\Windows\\Start Menu\\Programs",
  );
});

// The desktop's layout is made under an id that the server doesn't know. `ownFoldersEnv` hands the
// resolved folders over as variables; without them the server would arrive at the folders of its
// own id. Only the groups that both sides must agree on are compared.
test("a server finds the folders of the desktop it runs in, whatever the desktop's app id", () => {
  for (const system of Object.values(systems)) {
    const userData = normalApp.defaultUserData({ ...system, env: {}, identity: "another.id" });
    const desktop = normalApp.resolveRoots({ ...system, env: {}, userData });
    const server = normalApp.serverRoots({ ...system, env: ownFoldersEnv(desktop) });
    for (const group of ["machineRoot", "content", "agent", "server", "engine"] as const) {
      assert.deepEqual(server[group], desktop[group]);
    }
  }
});

// The layout is kept for each app object. Asking again with `app` returns the very same object
// although the variable has changed, while the copy made by `{ ...app }` is a new object and gets
// a layout that sees `/moved`.
test("a running app's layout stays as it was at the first question", (t) => {
  const app = { getPath: () => "/data/app" };
  const first = normalApp.rootsOf(app);
  t.after(() => delete process.env["OMBRELAY_CONTENT_ROOT"]);
  process.env["OMBRELAY_CONTENT_ROOT"] = "/moved";
  assert.equal(normalApp.rootsOf(app), first);
  assert.equal(normalApp.rootsOf({ ...app }).content.root, "/moved");
  // The layout is frozen, nested groups included, so `Object.assign` throws instead of changing a
  // path that others share.
  assert.throws(() => Object.assign(first.server, { configFile: "/elsewhere" }), TypeError);
});

test("an empty HOME doesn't put the app's files into the current folder", (t) => {
  const { HOME } = process.env;
  t.after(() => {
    process.env.HOME = HOME;
  });
  process.env.HOME = "";
  // Neither `home` nor a variable is passed, so the layout has to find the home itself. Taken as
  // an empty string, it would give a relative path, which resolves against the current folder.
  assert.ok(isAbsolute(normalApp.serverRoots({ env: {} }).server.configFile));
});
