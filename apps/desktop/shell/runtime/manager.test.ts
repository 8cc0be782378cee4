// The runtime as the window uses it, with the real local server and the stand-in engine.

import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync, readFileSync } from "node:fs";
import { chmod, readFile } from "node:fs/promises";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { type TestContext, test } from "node:test";
import { setImmediate, setTimeout as wait } from "node:timers/promises";
import { targetTriple } from "@ombrelay/foundation/build/target-triple";
import { RUNTIME_TABLE } from "@ombrelay/foundation/database/tables";
import { ROOTS_ENV_NAMES } from "@ombrelay/foundation/layout/folder-layout";
import { ENGINE_WATCHDOG } from "@ombrelay/foundation/process/engine-watchdog";
import { isRunning } from "@ombrelay/foundation/process/is-running";
import { patient } from "desktop-stand-in";
import { createDesktop, put, readJson } from "../workspaces/testing/desktop.ts";
import { createAgentEngineStore } from "./agent-engine-choice.ts";
import { createRuntimeBoot } from "./boot.ts";
import { createRuntimeCommands } from "./commands.ts";
import { createRuntimeManager } from "./manager.ts";
import { IDLE_OMBRELAY_SERVER_INFO } from "./records.ts";
import { createRuntimeConfigGate, createSetupStateStore } from "./setup-state.ts";
import { createRuntimeBootstrap } from "./startup-outcome.ts";

const STAND_IN = new URL("../../../../stand-ins/engine/bin/opencode-stand-in.mjs", import.meta.url);
const HANGS = "await new Promise(() => setInterval(() => {}, 1000));";

// Settings of the computer that runs the tests would otherwise move the app's folders or give the
// engine a proxy. The pattern ignores case, so https_proxy goes as well as HTTPS_PROXY.
// Object.keys has copied the names, so deleting during the loop skips none.
for (const name of Object.keys(process.env)) {
  const moves = ROOTS_ENV_NAMES.some((own) => own === name);
  if (moves || /^OMBRELAY_|_PROXY$/i.test(name)) delete process.env[name];
}

/** A packaged app. Its engine notes how it was started, runs `script`, and then is the stand-in. */
async function createApp(t: TestContext, script = "") {
  // The callback names a constant that is declared further down. That works because it runs at the
  // end of the test, when the manager exists.
  const { home, roots, store } = await createDesktop(t, { onEnd: () => runtimeManager.dispose() });
  const resourcesPath = join(home, "resources");
  const notes = join(home, "engine.json");
  // Writes to the path at which a packaged app looks for its engine. Shipping the same name again
  // replaces the program, and the next start runs the new one.
  async function ship(name: string, script: string): Promise<string> {
    const program = join(resourcesPath, `${name}-${targetTriple()}`);
    const noted = "JSON.stringify({ pid: process.pid, cwd: process.cwd(), env: process.env })";
    // The note comes before the script, so an engine that exits or hangs has still told its pid.
    // It is renamed into place, so a reader that polls never finds half of it. A script that never
    // settles keeps the last import from running, and such an engine doesn't listen.
    const source = `#!${process.execPath}
      const fs = await import("node:fs");
      fs.writeFileSync(${JSON.stringify(`${notes}.tmp`)}, ${noted});
      fs.renameSync(${JSON.stringify(`${notes}.tmp`)}, ${JSON.stringify(notes)});
      ${script}
      await import("${STAND_IN}");`;
    await put(program, source);
    await chmod(program, 0o755);
    return program;
  }
  const program = await ship("opencode", script);

  // Held in an object so that a test can change the proxy between two starts; resolveProxy reads
  // it at each call.
  const system = { proxy: "DIRECT" };
  const agentEngine = createAgentEngineStore({ userDataPath: roots.userData });
  const runtimeManager = createRuntimeManager({
    app: { isPackaged: true },
    roots,
    resourcesPath,
    desktopRoot: home,
    orgChoosesHarness: agentEngine.harness,
    listProjects: store.listProjects,
    recordStartedFolder: store.recordStartedFolder,
    resolveProxy: async () => system.proxy,
    tesselApiOrigins: () => ["https://rail.example"],
  });
  // The manager, the boot and the commands share one engine choice, so what a command sets is what
  // the next start reads.
  const parts = { roots, runtimeManager, agentEngine, setupStateStore: createSetupStateStore() };
  const runtimeConfigGate = createRuntimeConfigGate();
  const runtimeBootstrap = createRuntimeBootstrap({
    boot: createRuntimeBoot({ ...parts, runtimeConfigGate, workspaceStore: store }),
    stop: runtimeManager.engineStop,
  });
  // A test can put a pending promise here after the commands are built, since moveEnded reads the
  // field when it is called.
  const move = { ended: Promise.resolve() };
  const moveEnded = () => move.ended;
  const commands = createRuntimeCommands({
    ...parts,
    runtimeBootstrap,
    moveEnded,
    onStartFailed() {},
  });

  // Takes a route such as "GET /status" and splits it at the space. The address and tokens are
  // fetched for each request, because a restart may have changed them. Without a body,
  // JSON.stringify gives undefined and fetch sends none.
  async function ask(route: string, body?: object) {
    const [method, path] = route.split(" ");
    const { baseUrl, clientToken, hostToken } = await runtimeManager.ombrelayServerInfo();
    const headers = {
      authorization: `Bearer ${clientToken}`,
      "x-ombrelay-host-token": `${hostToken}`,
    };
    const answer = await fetch(`${baseUrl}${path}`, {
      method,
      headers,
      body: JSON.stringify(body),
    });
    assert.ok(answer.ok, `${route} answered ${answer.status}`);
    return answer.json();
  }
  // Returns the note of the engine that started last. After a first start the file is there
  // already, so a test has to await the restart before it asks again, or it may read the earlier
  // engine's note.
  async function engine() {
    await until(() => existsSync(notes));
    return readJson(notes);
  }
  return { ...parts, home, store, commands, move, system, program, ship, ask, engine };
}

/**
 * Checks every 20 ms until the deadline. The message prints the source of the function, which
 * tells what never came true.
 */
async function until(isSo: () => boolean): Promise<void> {
  for (const end = Date.now() + patient(60_000); !isSo(); await wait(20)) {
    assert.ok(Date.now() < end, `never: ${isSo}`);
  }
}

test("a window can't start the server or the engine while the move is under way", async (t) => {
  const { home, commands, move, runtimeManager } = await createApp(t);
  const { promise, resolve } = Promise.withResolvers<void>();
  move.ended = promise;
  // The commands look these methods up on the manager when they call them, so replacing them here
  // takes effect. Nothing is really started; the calls are only counted.
  const starts = (["engineStart", "engineRestart", "ombrelayServerRestart"] as const).map(
    (name) => t.mock.method(runtimeManager, name, async () => ({})).mock,
  );
  const asked = Promise.all([
    commands.engineStart(undefined, home),
    commands.engineRestart(undefined),
    commands.ombrelayServerRestart(undefined),
  ]);
  const counts = () => starts.map((start) => start.callCount());
  // Lets the pending promise callbacks run first. A command that didn't wait for the move would
  // have reached the manager by then, and the zeros would prove nothing without this turn.
  await setImmediate();
  assert.deepEqual(counts(), [0, 0, 0]);
  resolve();
  await asked;
  assert.deepEqual(counts(), [1, 1, 1]);
});

test("the boot starts the selected project, and a quit leaves nothing running", async (t) => {
  const { home, roots, store, commands, runtimeManager, ask, engine } = await createApp(t);
  await store.createWorkspace({ folderPath: "~/other" });
  // The project created last is the selected one, so the engine has to start in "site" and not in
  // "other".
  const { selectedId } = await store.createWorkspace({ folderPath: "~/site" });
  const site = join(home, "site");
  const outcome = await commands.runtimeBootstrap(undefined);
  const { pid, cwd } = await engine();
  assert.equal(cwd, site);
  assert.partialDeepStrictEqual(outcome, {
    ok: true,
    workspaceId: selectedId,
    engine: { running: true, pid, projectDir: site, opencodeBinSource: "bundled", startAttempt: 1 },
    ombrelayServer: { host: "127.0.0.1" },
  });
  assert.partialDeepStrictEqual(await ask("GET /status"), {
    approval: { mode: "auto" },
    corsOrigins: [],
    workspaceCount: 2,
  });
  const paths = await ask(`GET /workspace/${selectedId}/opencode/path`);
  assert.partialDeepStrictEqual(paths, { directory: site });
  assert.ok((await readJson(roots.desktop.serverTokensFile)).workspaces[site].updatedAt);

  // With this run's engine working, the preparation must leave it alone: the same request gets the
  // same answer afterwards.
  await commands.prepareFreshRuntime(undefined);
  assert.partialDeepStrictEqual(await ask(`GET /workspace/${selectedId}/opencode/path`), paths);

  // A page that loads later may take the server's address from the boot's outcome.
  await commands.engineRestart(undefined);
  const ombrelayServer = await runtimeManager.ombrelayServerInfo();
  // The boot's outcome was settled before the restart. The command lays the manager's present
  // server details over it, and these must equal what the manager itself reports.
  assert.partialDeepStrictEqual(await commands.runtimeBootstrap(undefined), { ombrelayServer });

  // Taken before the end, since the manager reports no address once it is disposed.
  const { baseUrl } = ombrelayServer;
  await runtimeManager.dispose();
  await until(() => !isRunning(pid));
  await assert.rejects(fetch(`${baseUrl}/health`));
  assert.deepEqual(await runtimeManager.ombrelayServerInfo(), IDLE_OMBRELAY_SERVER_INFO);
  // Disposing is final: a later start is refused, so nothing can come up behind a quit.
  await assert.rejects(runtimeManager.engineRestart(), /shutting down/);
});

test("a project that the engine can't start in keeps its settings and scratch files", async (t) => {
  // Fails by folder and not by attempt, so the engine can start in "other" but never in "site".
  const failsInSite = 'if (process.cwd().endsWith("site")) process.exit(3);';
  const { home, roots, store, commands, runtimeManager, ask } = await createApp(t, failsInSite);
  const { selectedId: other } = await store.createWorkspace({ folderPath: "~/other" });
  // Selected because it was created last, so the boot tries it first and has to fall back to the
  // other project.
  const { selectedId: site } = await store.createWorkspace({ folderPath: "~/site" });
  const project = {
    id: site,
    path: join(home, "site"),
    name: "Our site",
    skillButtons: ["deploy"],
  };
  // The name and the buttons exist only in this file. If the server rewrote its settings from the
  // projects it was started with, they would be lost.
  await put(roots.server.configFile, { workspaces: [project] });
  await put(join(roots.desktop.scratch, site, "draft.json"), {});

  assert.partialDeepStrictEqual(await commands.runtimeBootstrap(undefined), { workspaceId: other });
  // Gives the server a change to save while the failed project isn't in use. Both must be in the
  // file at the end: the untouched entry and the new name.
  await ask(`PATCH /workspaces/${other}/display-name`, { displayName: "Other" });
  await runtimeManager.dispose();
  const { workspaces } = await readJson(roots.server.configFile);
  assert.partialDeepStrictEqual(workspaces, [project, { displayName: "Other" }]);
  assert.ok(existsSync(join(roots.desktop.scratch, site, "draft.json")));
});

test("with every project unplugged, the engine still runs for the next one", async (t) => {
  const { home, roots, commands, ask, engine } = await createApp(t);
  const unplugged = join(home, "unplugged");
  // The folder was never created, as with a drive that isn't connected. The start must succeed all
  // the same, in a folder of the app's own.
  const info = await commands.engineStart(undefined, unplugged);
  assert.partialDeepStrictEqual(info, { running: true, projectDir: null });
  assert.equal((await engine()).cwd, roots.desktop.managedWorkdir);
  assert.partialDeepStrictEqual(await ask("GET /workspaces"), { items: [{ missing: true }] });
  // The start must not create the folder, or an empty one would pass for the project.
  assert.equal(existsSync(unplugged), false);
});

test("each start has the engine, the variables and the proxy of its own time", async (t) => {
  const { roots, commands, system, ship, ask, engine } = await createApp(t);
  const harness = await ship("plenvo-harness", "");
  await put(roots.server.envFile, { variables: [{ key: "MY_SETTING", value: "1", updatedAt: 1 }] });
  system.proxy = "PROXY old.invalid:8080";
  // The answer tells whether a restart is needed. Nothing has started yet, so there is nothing to
  // restart, even though the choice has changed.
  assert.equal(await commands.setOrgAgentEngine(undefined, true), false);
  assert.partialDeepStrictEqual(await commands.runtimeBootstrap(undefined), {
    workspaceId: null,
    ombrelayServer: { managedOpencodeBinPath: harness },
  });
  const first = await engine();
  // One variable for each source: the member's saved settings, the system's proxy and the choice
  // of the harness. The proxy arrives as "PROXY host:port" and reaches the engine as an http
  // address.
  const env = {
    MY_SETTING: "1",
    HTTPS_PROXY: "http://old.invalid:8080",
    OMBRELAY_HARNESS_RUN: "1",
  };
  assert.partialDeepStrictEqual(first, { cwd: roots.desktop.managedWorkdir, env });

  await ask("DELETE /env/MY_SETTING");
  system.proxy = "DIRECT";
  // The running engine was started as the harness and the choice is now the other one, so a
  // restart is called for.
  assert.equal(await commands.setOrgAgentEngine(undefined, false), true);
  await commands.ombrelayServerRestart(undefined);
  const second = await engine();
  // Lists which of the three names the second engine still has. An empty list shows that nothing
  // was carried over from the first start.
  assert.deepEqual(
    Object.keys(env).filter((name) => name in second.env),
    [],
  );
  await until(() => !isRunning(first.pid));
  assert.ok(isRunning(second.pid));
  // The same choice as at the last start, with the proxy unchanged, asks for no restart.
  assert.equal(await commands.setOrgAgentEngine(undefined, false), false);

  // The laptop is in the office again.
  system.proxy = "PROXY old.invalid:8080";
  // The choice is still the same, so this true comes from the proxy alone: the engine was started
  // without one, and the system now names one.
  assert.equal(await commands.setOrgAgentEngine(undefined, false), true);
});

test("a server that starts after a sign-out and another sign-in learns of both", async (t) => {
  const { roots, commands, runtimeManager } = await createApp(t);
  const copyOfRail = join(roots.server.dir, "connect-state.json");
  // These credentials belong to the member who leaves, and they must not outlast the sign-out.
  const headers = { Authorization: "Bearer bob's" };
  const rail = { type: "remote", url: "https://rail.example/mcp", headers };
  await put(copyOfRail, { connectEnabled: true, cloudMcp: rail });
  // Both events come before any server runs, so they have to be kept until the boot can pass them
  // on, in this order.
  await runtimeManager.memberLeft({ hasLapsed: false });
  await runtimeManager.memberSignedIn("ann");
  await commands.runtimeBootstrap(undefined);
  await until(() => !readFileSync(copyOfRail, "utf8").includes("bob's"));
  // Opened for reading only, beside the server that is using the database, and closed by "using"
  // when the test's function ends.
  using database = new DatabaseSync(roots.server.runtimeDb, { readOnly: true });
  const rows = database.prepare(`SELECT config_json FROM ${RUNTIME_TABLE}`);
  // The statement runs again at each check, so it sees rows that the server writes later.
  await until(() => JSON.stringify(rows.all()).includes("ann"));
});

test("a saved variable that ends the engine keeps no member from the settings, where it is deleted", async (t) => {
  // Exits whenever BREAKS is set, whatever its value, so a start with the saved variables can't
  // succeed.
  const app = await createApp(t, 'if ("BREAKS" in process.env) process.exit(3);');
  const variables = ["BREAKS", "KEPT"].map((key) => ({ key, value: "1", updatedAt: 1 }));
  await put(app.roots.server.envFile, { variables });
  assert.equal((await app.commands.runtimeBootstrap(undefined)).ok, true);
  // The start that worked had none of the saved variables, not just all but the harmful one. KEPT
  // would have done no harm, yet it is absent too.
  assert.equal("KEPT" in (await app.engine()).env, false);
  // The deletion goes through the running server, which is why the boot has to succeed without the
  // variables first.
  await app.ask("DELETE /env/BREAKS");
  await app.commands.engineRestart(undefined);
  // With BREAKS gone, the next start uses the saved variables again.
  assert.equal((await app.engine()).env.KEPT, "1");
});

test("an engine that fails is told with its last words, and Try again recovers", async (t) => {
  const { commands, ship } = await createApp(t, 'console.error("disk full"); process.exit(3);');
  const failure = await commands.runtimeBootstrap(undefined);
  assert.ok(!failure.ok);
  assert.equal(failure.kind, "engine_exited");
  assert.match(failure.detail, /disk full/);
  // The failure has left the runtime at rest, after two attempts.
  assert.partialDeepStrictEqual(await commands.runtimeStatus(undefined), {
    lifecycleState: "idle",
    engine: { running: false, startAttempt: 2 },
  });
  // Replaces the failing program, so the retry has to start the engine afresh and not repeat the
  // stored failure.
  await ship("opencode", "");
  assert.equal((await commands.runtimeBootstrapRetry(undefined)).ok, true);
});

test("an engine that doesn't even listen is killed when the app has to end", async (t) => {
  const { commands, runtimeManager, ship, engine } = await createApp(t, HANGS);
  // Not awaited: the boot stays pending while the engine hangs, and the test has to act during
  // that time.
  const outcome = commands.runtimeBootstrap(undefined);
  const { pid } = await engine();
  // The app would exit now. Here the server lives on and makes its second attempt.
  await ship("opencode", "process.exit(1);");
  runtimeManager.killEnginesNow();
  await until(() => !isRunning(pid));
  assert.equal((await outcome).ok, false);
});

test("an engine that an earlier run left is ended, and neither another app's nor a program that only names it", async (t) => {
  const { runtimeManager, program } = await createApp(t, HANGS);
  /** Not this process's child, as the engine of another run. */
  async function runEngine(): Promise<number> {
    // The shell runs the program in the background, prints its pid and waits. The shell is thus
    // its parent, so the engine doesn't count as one of this run. The words "serve --port" make
    // its command line look like an engine's.
    const starter = spawn("/bin/sh", ["-c", '"$0" serve --port 0 & echo $!; wait', program]);
    // The event arrives as an array with one chunk, so "4711" and a line break become the number
    // 4711.
    const pid = Number(String(await once(starter.stdout, "data")));
    t.after(() => isRunning(pid) && process.kill(pid, "SIGKILL"));
    return pid;
  }
  const [left, watched] = [await runEngine(), await runEngine()];
  // Its command line ends with the watchdog's text and the pid, which marks that engine as one
  // whose starter still lives.
  const watchdog = spawn("/bin/sh", ["-c", ENGINE_WATCHDOG, `${watched}`]);
  // Has the program's path among its arguments but no "serve --" after it, so it must not be taken
  // for an engine.
  const other = spawn(process.execPath, ["-e", HANGS, program]);
  t.after(() => [watchdog, other].map((child) => child.kill("SIGKILL")));
  await once(other, "spawn");
  await runtimeManager.prepareFreshRuntime();
  await until(() => !isRunning(left));
  assert.equal(isRunning(watched), true);
  // A process killed earlier would report SIGKILL. Ending with this signal proves that it was
  // still running after the clean-up.
  other.kill("SIGTERM");
  assert.deepEqual(await once(other, "exit"), [null, "SIGTERM"]);
});

test("installing the engine copies the shipped program into the member's home", async (t) => {
  const { roots, commands, program } = await createApp(t);
  assert.equal((await commands.engineInstall(undefined)).ok, true);
  const installed = join(roots.member.installedEngineBinDir, "opencode");
  // Compares the bytes, so a copy that was cut short would fail here.
  assert.deepEqual(await readFile(installed), await readFile(program));
});
