/*
 * Checks what a Reset deletes and spares, first on the plan alone, with invented macOS and Windows
 * paths, then with real deletions in a temporary home. `usedApp` lays out that home and `reset`
 * runs the running app's Reset over it, while `runPendingNukeCleanup` plays the next start on the
 * same input. The two sides share only the disk: the choices and the language reach the next start
 * through `.nuke-pending.json` in the app's folder. Files that are held or refused are played by
 * an `unlink` that throws.
 */
import assert from "node:assert/strict";
import { chmodSync, existsSync, symlinkSync, unlinkSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { type TestContext, test } from "node:test";
import { APP_IDENTITY } from "@ombrelay/foundation/build/build-identity";
import { temporaryFolder } from "@ombrelay/foundation/testing/temporary-folder";
import { filesIn, put, readJson } from "../move/testing/older-installation.ts";
import { createReset } from "./commands.ts";
import { runPendingNukeCleanup } from "./pending.ts";
import { buildNukeManifest, type NukeInput, pathsInPlan, resolveNukePlan } from "./plan.ts";
import type { ResetNeeds } from "./reset.ts";

const MAC: NukeInput = {
  platform: "darwin",
  env: {},
  homedir: "/Users/a",
  userDataPath: "/Users/a/app",
};
const ROAMING = "C:\\Users\\a\\AppData\\Roaming\\app";
const WINDOWS: NukeInput = {
  platform: "win32",
  env: {},
  homedir: "C:\\Users\\a",
  userDataPath: ROAMING,
};

for (const { name, input, paths } of [
  {
    name: "macOS",
    input: MAC,
    paths: ["/Users/a/app", `/Users/a/Library/Caches/${APP_IDENTITY.shipItName}`],
  },
  {
    name: "a scratch run",
    input: { ...MAC, env: { OMBRELAY_USERDATA: "/scratch" } },
    paths: ["/scratch"],
  },
  { name: "Windows", input: WINDOWS, paths: [ROAMING, "C:\\Users\\a\\AppData\\Local\\app"] },
  ...["D:\\", "c:\\users", "C:\\Users\\A\\", "C:\\Users\\a\\.opencode"].map((root) => ({
    name: `a machine root at ${root}`,
    input: { ...WINDOWS, env: { OMBRELAY_MACHINE_ROOT: root } },
    paths: [ROAMING],
  })),
]) {
  test(`the plan for ${name}`, () => assert.deepEqual(buildNukeManifest(input).deletePaths, paths));
}

test("on Windows a pending path counts in any case, and as the plan spells it", () => {
  // The upper-case path has the same key as the planned one and comes back in the plan's spelling.
  // `C:\` contains a planned folder but is none itself, so it is dropped.
  assert.deepEqual(pathsInPlan([ROAMING.toUpperCase(), "C:\\"], resolveNukePlan(WINDOWS)), [
    ROAMING,
  ]);
});

async function usedApp(t: TestContext) {
  const home = await temporaryFolder(t, {
    "project/plan.md": "mine",
    "app/content/AGENTS.md": "mine",
    "app/logs/main.log": "log",
    "app/server/runtime.sqlite": "",
    "app/agent/org-skills/a/SKILL.md": "",
    "app/SingletonLock": "",
  });
  const app = join(home, "app");
  // Without write permission on this folder its file can't be unlinked, so a deletion has to deal
  // with the mode first.
  chmodSync(join(app, "agent/org-skills/a"), 0o555);
  // The link leads out of the app's folder. A deletion that followed it would take the member's
  // `plan.md`.
  symlinkSync(join(home, "project"), join(app, "agent/link"));
  t.mock.method(console, "warn", () => {});
  const input: NukeInput = { platform: "linux", env: {}, homedir: home, userDataPath: app };
  return { home, app, input, left: () => Object.keys(filesIn(app)).sort() };
}

/**
 * Resolves only after the relaunch, which a timer starts after the receipt is returned, so no
 * timer outlives the test. `needs` is spread last and can replace any single part.
 */
async function reset(input: NukeInput, options?: object, needs: Partial<ResetNeeds> = {}) {
  const relaunched = Promise.withResolvers<void>();
  const done = async () => {};
  const { resetApp } = createReset({
    input,
    runtimeManager: { dispose: done, prepareFreshRuntime: done },
    uiControlServer: { stop: done },
    removeWindowsBrandShortcut: done,
    sessionOf: () => ({ clearStorageData: done, flushStorageData() {} }),
    readLanguage: () => "fi",
    stopSavingWindows() {},
    relaunch: relaunched.resolve,
    // Runs the exit work at once, after a late save. Every later look at the folder thus also
    // checks that the second deletion removed that save.
    atExit(work) {
      put(join(input.userDataPath, "saved-during-the-quit"));
      work();
    },
    receiptFolder: input.homedir,
    ...needs,
  });
  return (await Promise.all([resetApp(options), relaunched.promise]))[0];
}

test("Reset spares Your content, the logs and the server's address, and follows no link", async (t) => {
  const { home, app, input, left } = await usedApp(t);
  const bootstrap = join(app, "desktop-bootstrap.json");
  put(
    bootstrap,
    `\uFEFF${JSON.stringify({ baseUrl: " https://a.example ", claimLinks: ["token"] })}`,
  );
  // An archive from another system may bring names that are no UTF-8.
  if (process.platform === "linux")
    writeFileSync(Buffer.from(join(app, "agent", "caf\xe9"), "latin1"), "");
  const stop = () => Promise.reject(new Error("stuck"));
  // The stop that failed costs one entry and holds up nothing. `deleted` names the app's folder
  // although the spared files keep it in place.
  assert.deepEqual(await reset(input, undefined, { uiControlServer: { stop } }), {
    deleted: [app],
    pendingRetry: [],
    errors: [{ path: "ui-control-server", message: "stuck" }],
    preservedBootstrap: true,
  });
  assert.deepEqual(left(), ["content/AGENTS.md", "desktop-bootstrap.json", "logs/main.log"]);
  // `claimLinks` is gone: the spared file is written anew with the server's address, not kept as
  // it was.
  assert.deepEqual(Object.keys(readJson(bootstrap)), ["baseUrl", "requireSignin", "writtenAt"]);
  assert.deepEqual(filesIn(join(home, "project")), { "plan.md": "mine" });
});

test("folders that are named through links are judged by where they lie", async (t) => {
  const { home, app, input, left } = await usedApp(t);
  symlinkSync(home, join(app, "to-home"));
  symlinkSync(app, join(home, "to-app"));
  // The machine root is spelled as a folder inside the app but leads to the home folder, so only
  // its real path gets it refused. The content root is spelled outside the app but lies in it, and
  // must still be spared.
  const env = {
    OMBRELAY_MACHINE_ROOT: join(app, "to-home"),
    OMBRELAY_CONTENT_ROOT: join(home, "to-app/content"),
  };
  const { deleted, errors } = await reset({ ...input, env });
  assert.deepEqual([deleted, errors], [[app], []]);
  assert.deepEqual(left(), ["content/AGENTS.md", "logs/main.log"]);
});

test("what is held open goes at the next start, in the member's language and with the same choices, and only at that one", async (t) => {
  const { app, input, left } = await usedApp(t);
  const unlink = (file: string) => {
    if (/sqlite$|AGENTS/.test(file)) throw Object.assign(new Error("held"), { code: "EBUSY" });
    unlinkSync(file);
  };
  const receipt = await reset(input, { deleteContent: true }, { unlink });
  assert.deepEqual(receipt.errors, [{ path: app, message: "held", code: "EBUSY" }]);
  assert.deepEqual(left(), [
    ".nuke-pending.json",
    "content/AGENTS.md",
    "logs/main.log",
    "server/runtime.sqlite",
  ]);
  // The cleanup is given neither choices nor language. That the content goes too, and that "fi"
  // comes back, shows that both were read from the pending file.
  assert.partialDeepStrictEqual(runPendingNukeCleanup(input), { deleted: [app], language: "fi" });
  put(join(app, "new"));
  assert.deepEqual([runPendingNukeCleanup(input).ran, left()], [false, ["logs/main.log", "new"]]);
});

test("a Reset that is cut off is finished by the next start, with the same choices", async (t) => {
  const { app, input, left } = await usedApp(t);
  const found: unknown[] = [];
  // The runtime is stopped after the pending file is written and before anything is deleted, so a
  // cleanup here finds what a crash would leave. Arguments are evaluated in order, so `left()`
  // sees the folder after the cleanup.
  const dispose = async () => found.push(runPendingNukeCleanup(input).deleted, left());
  const runtimeManager = { dispose, prepareFreshRuntime: async () => {} };
  await reset(input, { deleteContent: true }, { runtimeManager });
  assert.deepEqual(found, [[app], ["SingletonLock", "logs/main.log"]]);
});

test("--reset keeps the lock that its start holds, and waits for held files only once", async (t) => {
  const { app, input, left } = await usedApp(t);
  const tries: string[] = [];
  for (const name of ["a.held", "b.held"]) put(join(app, name));
  const unlink = (file: string) => {
    if (!file.endsWith(".held")) return unlinkSync(file);
    tries.push(file);
    throw new Error("held");
  };
  assert.deepEqual(runPendingNukeCleanup(input, { reset: true, unlink }).pendingRetry, [app]);
  assert.deepEqual(left(), [
    "SingletonLock",
    "a.held",
    "b.held",
    "content/AGENTS.md",
    "logs/main.log",
  ]);
  // The file tried first gets five tries, the other two, since the waiting isn't repeated for it.
  // The names are dropped, so either file may come first.
  assert.deepEqual(
    Object.values(Object.groupBy(tries, String)).map((one) => one?.length),
    [5, 2],
  );
});

test("a folder of root's, which can't be deleted, makes room for the next start's", async (t) => {
  const { app, input, left } = await usedApp(t);
  const unlink = (file: string) => {
    if (file.endsWith("sqlite")) throw Object.assign(new Error("refused"), { code: "EACCES" });
    unlinkSync(file);
  };
  const leftovers: string[] = [];
  const onLeftover = (path: string) => leftovers.push(path);
  runPendingNukeCleanup(input, { reset: true, unlink, onLeftover });
  assert.match(left().at(-1) ?? "", /^server\.set-aside-\d+\/runtime\.sqlite$/);
  assert.deepEqual(leftovers, [dirname(join(app, left().at(-1) ?? ""))]);
});

// `server` lies inside a planned folder, but only a path that is itself planned counts. The second
// record does list a planned path, so its list is not why it is refused.
for (const [name, recordOf] of Object.entries({
  "lists other paths": (app: string) => ({
    paths: ["/", "..", join(app, ".."), join(app, "server")],
  }),
  "an earlier start wrote again": (app: string) => ({
    paths: [app],
    createdAt: "1",
    attemptedAt: "2",
  }),
  "is not JSON": () => "{",
})) {
  test(`a pending file that ${name} is removed, and nothing else`, async (t) => {
    const { app, input, left } = await usedApp(t);
    // Nothing is deleted in this test, so the folder would still be read-only at its end and its
    // file couldn't be removed.
    chmodSync(join(app, "agent/org-skills/a"), 0o755);
    const before = left();
    put(join(app, ".nuke-pending.json"), recordOf(app));
    assert.equal(runPendingNukeCleanup(input).ran, false);
    // `before` was taken without the pending file, so equal lists also show that this file is
    // gone.
    assert.deepEqual([left(), existsSync(join(app, "agent/link"))], [before, true]);
  });
}
