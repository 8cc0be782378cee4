import assert from "node:assert/strict";
import {
  chmod,
  mkdir,
  mkdtemp,
  readdir,
  readFile,
  realpath,
  rename,
  rm,
  symlink,
  utimes,
  writeFile,
} from "node:fs/promises";
import { homedir, tmpdir } from "node:os";
import { delimiter, dirname, join } from "node:path";
import { type TestContext, test } from "node:test";
import { setTimeout as pause } from "node:timers/promises";
import { fileURLToPath } from "node:url";
import { explainFailure } from "@ombrelay/foundation/files/explain-failure";
import { ROOTS_ENV_NAMES } from "@ombrelay/foundation/layout/folder-layout";
import { isRunning } from "@ombrelay/foundation/process/is-running";
import type { ArtifactsPort } from "../core/desktop-slots/artifacts-port.ts";
import type { BrowserPort } from "../core/desktop-slots/browser-port.ts";
import { updateStoredArtifactsOffer } from "../core/state/app-rows.ts";
import { closeRuntimeDatabasesUnder } from "../core/state/runtime-database.ts";
import { engineOffersArtifacts } from "../engine/configuration/offered-artifacts.ts";
import { until } from "../testing/until.ts";
import { type EmbeddedServerOptions, startEmbeddedServer } from "./embedded.ts";

const STAND_IN = fileURLToPath(
  new URL("../../../../stand-ins/engine/bin/opencode-stand-in.mjs", import.meta.url),
);
// It runs on the Node that runs the test.
process.env.PATH = [dirname(process.execPath), process.env["PATH"]].join(delimiter);

/** A desktop with one project. Its servers end with the test. */
async function createDesktop(t: TestContext) {
  // The temporary folder can itself lie behind a link, as on macOS. Some tests compare whole paths
  // in error messages, so the real path is taken from the start.
  const folder = await realpath(await mkdtemp(join(tmpdir(), "embedded-server-")));
  const stops: (() => Promise<void>)[] = [];
  // Order matters here: servers first, then their databases, then the folder. Some tests stop a
  // server themselves, so `stop` has to bear a second call.
  t.after(async () => {
    for (const stop of stops) await stop();
    closeRuntimeDatabasesUnder(folder);
    await rm(folder, { recursive: true, maxRetries: 10 });
  });
  // Roots inherited from the shell would lead the server to folders outside the temporary one.
  // They are cleared before the two below are set, as the list may name those too.
  for (const name of ROOTS_ENV_NAMES) delete process.env[name];
  process.env.OMBRELAY_MACHINE_ROOT = join(folder, "machine");
  process.env.OMBRELAY_CONTENT_ROOT = join(folder, "content");
  const site = join(folder, "site");
  await mkdir(site);

  /** A program that runs the script and then the stand-in. */
  async function engineThat(script: string): Promise<string> {
    const program = join(folder, "engine.mjs");
    const source = `#!${process.execPath}\n${script}\nawait import(${JSON.stringify(STAND_IN)});`;
    await writeFile(program, source, { mode: 0o755 });
    return program;
  }

  async function start(options: Partial<EmbeddedServerOptions> = {}) {
    // The given options come last and replace these defaults. Port 0 lets the system pick a free
    // port, so read the address from `server.url`. `ask` sends the token "T", so a test that gives
    // another one can't use it.
    const server = await startEmbeddedServer({
      workspaces: [site],
      port: 0,
      token: "T",
      hostToken: "H",
      logRequests: false,
      manageOpencode: true,
      opencodeBin: STAND_IN,
      ...options,
    });
    // Reached only when the start succeeded. After a rejected start there is nothing to stop here,
    // so the start itself must end what it began.
    stops.push(server.stop);
    const id = server.config.workspaces[0]?.id;
    /** Calls a route of the project, such as "GET /opencode/path". */
    async function ask(route: string) {
      const [method, path] = route.split(" ");
      const headers = { authorization: "Bearer T" };
      const answer = await fetch(`${server.url}/workspace/${id}${path}`, { method, headers });
      const { status } = answer;
      return { status, body: (await answer.json()) as Record<string, unknown> };
    }
    // `managedOpencode` is null when no engine is managed; the assertion just spares the other
    // tests a check. It is handed on as the same object, so its `pid` can be read again after a
    // restart.
    return { ...server, managedOpencode: server.managedOpencode!, ask };
  }
  return { folder, site, start, engineThat };
}

test("a killed engine is followed by a new one, and requests go there", async (t) => {
  for (const name of ["error", "info"] as const) t.mock.method(console, name, () => {});
  const { folder, start, engineThat } = await createDesktop(t);
  // The first two must not reach the engine at all, and the third must lose to the member's value
  // from `env.json`. The checks on both environments below prove it for the first start and for
  // the restart.
  process.env.OPENAI_API_KEY = "this computer's";
  process.env.OTEL_SERVICE_NAME = "another tool's";
  process.env.LINEAR_API_KEY = "this computer's";
  const variables = [{ key: "LINEAR_API_KEY", value: "the member's", updatedAt: 1 }];
  await mkdir(join(folder, "machine", "server"), { recursive: true });
  await writeFile(join(folder, "machine", "server", "env.json"), JSON.stringify({ variables }));
  const environments = join(folder, "environments");
  const held = join(folder, "held");
  // Adds one line with its environment at each start, then waits as long as the file `held`
  // exists. The first engine finds no such file and goes on at once.
  const opencodeBin = await engineThat(
    `import { appendFileSync, existsSync } from "node:fs";
    appendFileSync(${JSON.stringify(environments)}, JSON.stringify(process.env) + "\\n");
    while (existsSync(${JSON.stringify(held)})) await new Promise((go) => setTimeout(go, 20));`,
  );

  const engineEnded = t.mock.fn();
  const browser = { engineEnded } as unknown as BrowserPort;
  const server = await start({ opencodeBin, browser, engineSupervision: { backoffMs: [0] } });
  const { config, managedOpencode, ask } = server;
  // Copied now, because the restart changes these values in `config` and they are compared with
  // the new ones below.
  const { opencodeBaseUrl, opencodePassword } = config;
  const { pid } = managedOpencode;
  assert.equal((await ask("POST /engine/reload")).status, 200);

  await writeFile(join(folder, "content", "AGENTS.md"), "Answer in verse.");
  // Must be there before the kill. Otherwise the next engine could be up before the reload below
  // is refused.
  await writeFile(held, "the next engine");
  process.kill(pid!, "SIGKILL");
  const refused = await ask("POST /engine/reload");
  assert.deepEqual([refused.status, refused.body["code"]], [503, "opencode_engine_restarting"]);
  // Not awaited yet: the request is sent while no engine can answer, and the file that holds the
  // engine back is removed on the next line. It has to be answered by the new engine instead of
  // failing.
  const listed = ask("GET /sessions");
  await rm(held);
  assert.equal((await listed).status, 200);
  await until(() => config.managedEngineState?.() === "running");
  assert.equal((await ask("GET /opencode/path")).status, 200);
  assert.equal((await ask("POST /engine/reload")).status, 200);
  assert.notEqual(config.opencodeBaseUrl, opencodeBaseUrl);
  assert.notEqual(managedOpencode.pid, pid);
  // The supervisor reports an ended engine before each restart, but not before the first start.
  // One call therefore means one restart, and the two reloads that succeeded added none.
  assert.equal(engineEnded.mock.callCount(), 1);

  const [first = {}, second = {}] = (await readFile(environments, "utf8"))
    .trim()
    .split("\n")
    .map((line): Record<string, string> => JSON.parse(line));
  for (const environment of [first, second]) {
    assert.equal(environment["LINEAR_API_KEY"], "the member's");
    assert.equal(environment["OPENAI_API_KEY"], undefined);
    assert.doesNotMatch(Object.keys(environment).join(), /OTEL_/);
    assert.equal(environment["OMBRELAY_SERVER_URL"], server.url);
    assert.match(environment["OPENCODE_SERVER_USERNAME"] ?? "", /^[\da-f]{64}$/);
  }
  assert.equal(first["OPENCODE_SERVER_PASSWORD"], opencodePassword);
  assert.notEqual(second["OPENCODE_SERVER_PASSWORD"], opencodePassword);

  // Taken after the restart, to show that stopping the server ends the engine that runs now and
  // not just the one it began with.
  const last = managedOpencode.pid;
  await server.stop();
  await until(() => !isRunning(last!));
});

test("an engine that hangs is started again, and one that only paused is left alone", async (t) => {
  for (const name of ["error", "info"] as const) t.mock.method(console, name, () => {});
  const { start } = await createDesktop(t);
  const { managedOpencode, ask, config } = await start({ engineAskedEveryMs: 200 });
  const first = managedOpencode.pid!;

  // A stopped process keeps its connections open but answers nothing. The pause of 1000 ms spans
  // about five of the 200 ms intervals, and the engine must still count as alive afterwards.
  process.kill(first, "SIGSTOP");
  await pause(1000);
  process.kill(first, "SIGCONT");
  assert.equal((await ask("GET /opencode/path")).status, 200);
  await pause(500);
  assert.equal(managedOpencode.pid, first);

  // This time it isn't continued, so the silence lasts until the supervisor replaces it. A stopped
  // process doesn't act on SIGTERM while it is stopped, so the last check also shows that the old
  // one is really ended.
  process.kill(first, "SIGSTOP");
  await until(() => managedOpencode.pid !== first && config.managedEngineState?.() === "running");
  assert.equal((await ask("GET /opencode/path")).status, 200);
  await until(() => !isRunning(first));
});

test("an engine that crashes after its project was renamed starts in another project", async (t) => {
  for (const name of ["error", "info"] as const) t.mock.method(console, name, () => {});
  const { folder, site, start } = await createDesktop(t);
  const other = join(folder, "other");
  await mkdir(other);
  const engineSupervision = { backoffMs: [0] };
  const server = await start({ workspaces: [site, other], engineSupervision });
  const { config, managedOpencode } = server;
  const { pid } = managedOpencode;
  // Renamed before the kill, so that the restart finds the first project's folder missing. It then
  // marks that project and takes the next one, `other`.
  await rename(site, join(folder, "renamed"));
  process.kill(pid!, "SIGKILL");
  await until(() => managedOpencode.pid !== pid && config.managedEngineState?.() === "running");
});

test("a start names the engine's database when the engine couldn't use it", async (t) => {
  const { folder, start } = await createDesktop(t);
  const database = join(folder, "machine", "engine", "data", "opencode", "opencode.db");
  await mkdir(dirname(database), { recursive: true });
  await writeFile(database, "no database");
  await assert.rejects(start(), ({ message }) => message.startsWith(`${database} is damaged`));
  const data = dirname(dirname(database));
  // The file comes first and then the folder two levels above it, since removing `data` also takes
  // away the link left by the first round. Both links lead to a place that doesn't exist.
  for (const link of [database, data]) {
    await rm(link, { recursive: true });
    await symlink(join(folder, "an unplugged drive"), link);
    await assert.rejects(start(), (error) => explainFailure(error).startsWith(`${link} is a link`));
  }
  // `data` is a link by now, so it goes without `recursive`.
  await rm(data);
  await mkdir(dirname(database), { recursive: true });
  // SQLite takes an empty file for a new database, so the closed permissions are all that can fail
  // here.
  await writeFile(database, "");
  if (process.getuid?.() === 0) return t.diagnostic("to root no file is closed");
  await chmod(database, 0);
  await assert.rejects(start(), { code: "EACCES", path: database });
});

test("a start names the server's own database when a part of it is damaged", async (t) => {
  const { folder, start } = await createDesktop(t);
  await (await start()).stop();
  closeRuntimeDatabasesUnder(folder);
  const database = join(folder, "machine", "server", "runtime.sqlite");
  // The first 4096 bytes stay, and with them SQLite's header. The file still passes for a
  // database, and the damage shows only when later parts are read.
  await writeFile(database, (await readFile(database)).fill(7, 4096));
  await assert.rejects(start(), ({ message }) =>
    message.includes(`${database}. The file is damaged`),
  );
});

test("a restarted engine counts as having the artifact tools that are offered then", async (t) => {
  for (const name of ["error", "info"] as const) t.mock.method(console, name, () => {});
  const { start } = await createDesktop(t);
  const artifacts = {} as ArtifactsPort;
  const { config, managedOpencode } = await start({
    artifacts,
    engineSupervision: { backoffMs: [0] },
  });
  assert.equal(engineOffersArtifacts(config, true), true);

  // Changes the stored offer alone. The running engine keeps its tools, so the answer may change
  // only once a new engine has been noted, which happens in the background after the restart.
  await updateStoredArtifactsOffer(config, () => "not-offered");
  const { pid } = managedOpencode;
  process.kill(pid!, "SIGKILL");
  // Otherwise a renewed offer would look like no change, and nobody would ask for a reload.
  await until(() => managedOpencode.pid !== pid && !engineOffersArtifacts(config, true));
});

test("an engine that reads the member's own skills fails the start, and nothing is left", async (t) => {
  t.mock.method(console, "error", () => {});
  const { start } = await createDesktop(t);
  // The engine's process gets this through the environment. It is removed after the test, or the
  // engines of later tests would fail as well.
  process.env.STAND_IN_FAULTS = "foreign-skill";
  t.after(() => delete process.env.STAND_IN_FAULTS);
  const pids: (number | null)[] = [];
  const skill = join(homedir(), ".claude", "skills", "stranger", "SKILL.md");
  await assert.rejects(start({ onManagedOpencodeSpawn: (pid) => pids.push(pid) }), {
    name: "EngineIsolationError",
    message: `The engine was not kept apart from other OpenCode settings: The skill stranger came from ${skill}.`,
  });
  // One process means no second try. Settings from elsewhere would be found again, so such an
  // error is thrown at once, unlike a crash at the start.
  assert.equal(pids.length, 1);
  await until(() => !isRunning(pids[0]!));
  // Node lists a listening TCP server under this name, so this waits until the server's own port
  // is closed too.
  await until(() => !process.getActiveResourcesInfo().includes("TCPServerWrap"));
});

test("an engine that doesn't start is tried once more", async (t) => {
  const said = t.mock.method(console, "error", () => {});
  const { folder, start, engineThat } = await createDesktop(t);
  const opencodeBin = await engineThat(
    `import { mkdirSync } from "node:fs";
    if (mkdirSync(${JSON.stringify(join(folder, "tried"))}, { recursive: true })) process.exit(3);`,
  );
  const attempts: number[] = [];
  await start({ opencodeBin, onEngineStartAttempt: (attempt) => attempts.push(attempt) });
  assert.deepEqual(attempts, [1, 2]);
  assert.match(String(said.mock.calls[0]?.arguments[0]), /trying once more: .*code 3/);
});

for (const { when, plugin } of [
  { when: "at once", plugin: "process.exit(3);" },
  { when: "after a while", plugin: "setTimeout(() => process.exit(3), 500);" },
  { when: "in an endless loop", plugin: "for (;;);" },
]) {
  test(`a plugin that stops the engine ${when} is left out, and can be removed`, async (t) => {
    for (const name of ["error", "info"] as const) t.mock.method(console, name, () => {});
    const { folder, start } = await createDesktop(t);
    const file = join(folder, "machine", "agent", "plugins", "plugins", "broken.js");
    await mkdir(dirname(file), { recursive: true });
    // The statement stands at the top level, so it runs as soon as the engine loads the plugin.
    await writeFile(file, `${plugin} export const Broken = async () => ({});`);
    // With plugins, a first start gets a third of the wait, here about 6.7 seconds, so even the
    // endless loop is given up in time. The first failure leads to a try with the plugins still
    // in, the second in a row to one without them.
    const { config, ask } = await start({
      engineSupervision: { backoffMs: [0] },
      engineFirstAnswerWaitMs: 20_000,
      engineAskedEveryMs: 200,
    });
    // The delayed exit may come during the start or after it, so the server may be back before the
    // plugins are left out. Waiting for both conditions covers either course.
    await until(() => config.leavesOutPlugins && config.managedEngineState?.() === "running");
    assert.equal((await ask("GET /opencode/path")).status, 200);
    const { downloadFailures } = (await ask("GET /plugins")).body;
    assert.match(JSON.stringify(downloadFailures), /broken\.js":".*runs without them/);
  });
}

test("a file in the place of the plugins' folder doesn't keep the engine from starting", async (t) => {
  for (const name of ["warn", "info"] as const) t.mock.method(console, name, () => {});
  const { folder, start } = await createDesktop(t);
  const place = join(folder, "machine", "agent", "plugins", "plugins");
  await mkdir(dirname(place), { recursive: true });
  // Listing a file as a folder fails, and the server then assumes that there are plugins. That
  // shortens the first wait but must not prevent the start.
  await writeFile(place, "");
  assert.equal((await (await start()).ask("GET /opencode/path")).status, 200);
});

test("without an engine to manage, the server is there with a scratch folder for each project", async (t) => {
  const { folder, start } = await createDesktop(t);
  const scratchRoot = join(folder, "scratch");
  // Two ways to have no engine: it isn't wanted, or there is no folder for it to work in. Both
  // rounds share the scratch root, so the second also shows that the folder of the first is kept.
  for (const options of [{ manageOpencode: false }, { workspaces: [] }]) {
    const { config, managedOpencode, url, stop } = await start({ ...options, scratchRoot });
    assert.equal(managedOpencode, null);
    assert.equal(config.managedEngineState, undefined);
    assert.equal((await fetch(`${url}/health`)).status, 200);
    // A start without projects may be one whose list was lost.
    assert.equal((await readdir(scratchRoot)).length, 1);
    await stop();
  }
});

test("text copies of a project's documents go after a week, also when it rests, and those of attachments stay", async (t) => {
  const { folder, start } = await createDesktop(t);
  const inbox = join(folder, "machine", "agent", "inbox", "ws_rested");
  const [old, newer] = [`${"a".repeat(64)}.txt`, `${"b".repeat(64)}.txt`];
  for (const name of ["document-copies", "chat-attachments"]) {
    await mkdir(join(inbox, name), { recursive: true });
    for (const copy of [old, newer]) await writeFile(join(inbox, name, copy), "Ada Lind");
    // Sets the file's times to one second after the start of 1970, far more than a week ago. The
    // newer copy keeps the time of its writing.
    await utimes(join(inbox, name, old), 1, 1);
  }
  await start();
  // Read without waiting, so the old copies must be gone by the time the start resolves.
  assert.deepEqual(await readdir(join(inbox, "document-copies")), [newer]);
  assert.deepEqual((await readdir(join(inbox, "chat-attachments"))).sort(), [old, newer]);
});
