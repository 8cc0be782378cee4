/*
 * Runs the engine reload against a recording HTTP server that plays the engine, and checks which
 * requests it gets and which errors callers see. `managedServer` prepares the folders, the canned
 * answers and the config, then returns `reload` with a count of the dispose requests. Tests steer
 * the timing by keeping a response open and answering it later. The folder roots come from
 * `process.env`, which the tests share, so `managedServer` has to run before a test derives a
 * path.
 */
import assert from "node:assert/strict";
import { mkdir, readFile, rm, writeFile } from "node:fs/promises";
import type { ServerResponse } from "node:http";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { setImmediate } from "node:timers/promises";
import { ROOTS_ENV_NAMES, serverRoots } from "@ombrelay/foundation/layout/folder-layout";
import type { ManagedEngineState, ServerConfig } from "../../core/config/server-config.ts";
import type { WorkspaceInfo } from "../../core/config/workspace-info.ts";
import { startRecordingEngine } from "../../core/engine-client/testing/recording-engine.ts";
import { writeRuntimeOpencodeConfig } from "../../core/state/engine-record.ts";
import { temporaryServer } from "../../core/state/testing/temporary-server.ts";
import { ombrelayRuntimeConfigFilePath } from "../configuration/file.ts";
import { prepareEngineConfigRoot } from "./folders.ts";
import { buildOpencodeReloadUrl, createEngineReload } from "./reload.ts";

const project: WorkspaceInfo = {
  id: "ws_1",
  name: "Site",
  path: "/site",
  preset: "starter",
  workspaceType: "local",
};
const DISPOSE = "POST /instance/dispose";

/**
 * A server whose own engine responds as the test says. By default it has loaded nothing foreign.
 */
async function managedServer(
  t: TestContext,
  answers: Record<string, unknown> = {},
  hooks: Partial<ServerConfig> = {},
) {
  for (const name of ROOTS_ENV_NAMES) delete process.env[name];
  const { folder, config } = await temporaryServer(t, { workspaces: [project], ...hooks });
  process.env.OMBRELAY_MACHINE_ROOT = join(folder, "machine");
  process.env.OMBRELAY_CONTENT_ROOT = join(folder, "content");
  await prepareEngineConfigRoot(config);
  const { engine: folders } = serverRoots({ configPath: config.configPath });
  // These answers pass the isolation check: the home is the server's own, and no command or skill
  // was loaded. The test's `answers` come last and replace a default with the same key.
  const engine = await startRecordingEngine(t, {
    [DISPOSE]: true,
    "GET /path": { home: folders.home },
    "GET /config": {},
    "GET /skill": [],
    ...answers,
  });
  // The reload counts an engine as managed only when its address equals this one. Otherwise it
  // would skip the rebuild of the folders and the isolation check.
  config.opencodeBaseUrl = engine.baseUrl;
  const disposals = () => engine.asked.filter(({ request }) => request.startsWith(DISPOSE)).length;
  return { config, engine, folders, disposals, reload: createEngineReload(config) };
}

/**
 * A skill from outside the engine's folders proves foreign input, which ends in a 409 and a
 * stopped engine.
 */
const FOREIGN = { "GET /skill": [{ name: "stranger", location: "/home/me/SKILL.md" }] };
/**
 * A string in place of the list counts as no answer: the check can't tell what was loaded, and the
 * reload ends in a 503.
 */
const UNREADABLE = { "GET /skill": "no list" };

test("whoever asks during a reload shares the next one, which a failure doesn't touch", async (t) => {
  const begun = Promise.withResolvers<ServerResponse>();
  const answers = [(response: ServerResponse) => begun.resolve(response)];
  const accept = (response: ServerResponse) => response.end("true");
  const { disposals, reload } = await managedServer(t, {
    [DISPOSE]: (response: ServerResponse) => (answers.shift() ?? accept)(response),
  });
  const first = reload(project);
  // The first reload has to be under way here. While it waits to start, the three calls below
  // would join it and fail with it.
  const response = await begun.promise;
  const others = [reload(project), reload(project), reload(project)];
  response.writeHead(500).end('{"name":"Busy"}');
  await assert.rejects(first, {
    code: "opencode_reload_failed",
    details: { status: 500, body: { name: "Busy" } },
  });
  await Promise.all(others);
  assert.equal(disposals(), 2);
});

test("the engine finds what was saved before, also by another server on the database", async (t) => {
  const read = Promise.withResolvers<string>();
  const { config, reload } = await managedServer(t, {
    [DISPOSE]: (response: ServerResponse) => {
      read.resolve(readFile(ombrelayRuntimeConfigFilePath(config), "utf8"));
      response.end("true");
    },
  });
  await writeRuntimeOpencodeConfig(config, () => ({ instructions: ["/new.md"] }));
  await reload(project);
  assert.deepEqual(JSON.parse(await read.promise).instructions, ["/new.md"]);
});

test("a command that is deleted while the engine is asked what it loaded is still the app's own", async (t) => {
  const asked = Promise.withResolvers<ServerResponse>();
  const { config, reload } = await managedServer(t, { "GET /config": asked.resolve });
  const { commands } = serverRoots({ configPath: config.configPath }).member;
  await mkdir(commands, { recursive: true });
  await writeFile(join(commands, "weekly.md"), "Write the report.");
  const reloaded = reload(project);
  const response = await asked.promise;
  // Other projects' reloads rebuild the folder meanwhile, more often than versions are usually kept.
  await rm(join(commands, "weekly.md"));
  for (let build = 0; build < 10; build += 1) {
    await writeFile(join(commands, `other-${build}.md`), "Do it.");
    await prepareEngineConfigRoot(config);
  }
  // The engine reports the command that is gone from the folder. The reload passes because it
  // keeps the written versions until its check is over; otherwise this would be a 409 for
  // something foreign.
  response.end(JSON.stringify({ command: { weekly: { template: "Write the report." } } }));
  await reloaded;
});

test("another project's reload leaves the folders alone while the engine reads them", async (t) => {
  const asked = Promise.withResolvers<ServerResponse>();
  const answers = [(response: ServerResponse) => asked.resolve(response)];
  const accept = (response: ServerResponse) => response.end("{}");
  const { config, folders, disposals, reload } = await managedServer(t, {
    "GET /config": (response: ServerResponse) => (answers.shift() ?? accept)(response),
  });
  const first = reload(project);
  const response = await asked.promise;
  // A rebuild replaces the folder's content, so this extra file would vanish if one happened
  // during the reading.
  const beingRead = join(folders.configRoot, "being-read.md");
  await writeFile(beingRead, "text");
  // `ws_2` has a queue of its own, so it is the turns shared by all projects that hold it back.
  const second = reload({ ...project, id: "ws_2", path: "/other" });
  // Rebuilds run in order, so once this one of other folders has ended, the second's would have.
  await setImmediate();
  const elsewhere = { OMBRELAY_MACHINE_ROOT: join(folders.tmp, "elsewhere") };
  const roots = serverRoots({
    configPath: config.configPath,
    env: { ...process.env, ...elsewhere },
  });
  await prepareEngineConfigRoot(config, { roots });
  assert.equal(await readFile(beingRead, "utf8"), "text");
  // The first turn ends with this answer. It must come before the turn's limit of 10 seconds,
  // after which the second reload would go ahead anyway.
  accept(response);
  await Promise.all([first, second]);
  assert.equal(disposals(), 2);
});

test("an engine whose folders can't be rebuilt reads the settings again all the same", async (t) => {
  const warned = t.mock.method(console, "warn", () => {});
  const { disposals, reload } = await managedServer(t);
  const machine = process.env.OMBRELAY_MACHINE_ROOT!;
  await rm(machine, { recursive: true });
  // With a file where the machine folder was, nothing can be created below it and the rebuild
  // fails.
  await writeFile(machine, "in the way");
  await reload(project);
  assert.equal(disposals(), 1);
  assert.match(String(warned.mock.calls[0]?.arguments[0]), /^\[engine-reload\] /);
});

test("another machine's engine isn't held to this one's folders", async (t) => {
  const { reload } = await managedServer(
    t,
    {},
    {
      // A managed engine in this state would be refused before a request goes out, so success
      // shows that the state wasn't applied to the other engine.
      managedEngineState: () => "gave-up",
      stopManagedEngine: async () => assert.fail("the server's own engine was stopped"),
    },
  );
  const { baseUrl, asked } = await startRecordingEngine(t, { [DISPOSE]: true, ...FOREIGN });
  const elsewhere = { ...project, id: "ws_2", workspaceType: "remote", baseUrl };
  await reload(elsewhere);
  // The foreign skill goes unnoticed because the engine isn't asked for it: no `/path`, `/config`
  // or `/skill` request follows the dispose.
  assert.deepEqual(
    asked.map(({ request }) => request),
    [DISPOSE],
  );
});

test("one folder is named so that it survives being decoded twice, or all are meant", () => {
  const base = "http://127.0.0.1:4096/some/path?a=1";
  // The folder is encoded twice: `/a b%20` becomes `%2Fa%20b%2520`, then `%252Fa%2520b%252520`.
  // The base's own path and query are dropped.
  assert.equal(
    buildOpencodeReloadUrl(base, "/a b%20").href,
    "http://127.0.0.1:4096/instance/dispose?directory=%252Fa%2520b%252520",
  );
  assert.equal(
    buildOpencodeReloadUrl(base, "/a", true).href,
    "http://127.0.0.1:4096/global/dispose",
  );
  assert.equal(buildOpencodeReloadUrl(base, undefined).search, "");
  assert.throws(() => buildOpencodeReloadUrl(" ", "/a"), { code: "opencode_unconfigured" });
  assert.throws(() => buildOpencodeReloadUrl("4096", "/a"), { code: "opencode_url_invalid" });
});

// `states` are the successive answers of `managedEngineState`, and `asked` is how many dispose
// requests get through. An engine known to be down is refused without a request.
for (const { states, code, asked } of [
  { states: ["restarting"], code: "opencode_engine_restarting", asked: 0 },
  { states: ["gave-up"], code: "opencode_engine_gave_up", asked: 0 },
  // Its supervision sees the exit a moment later.
  { states: ["running", "running", "restarting"], code: "opencode_engine_restarting", asked: 1 },
  { states: [], code: "opencode_engine_unreachable", asked: 1 },
] satisfies { states: ManagedEngineState[]; code: string; asked: number }[]) {
  test(`an engine that is ${states.join(", then ") || "gone"} refuses with ${code}`, async (t) => {
    const left: ManagedEngineState[] = [...states];
    // The last state repeats. With `running, running, restarting` the reload first sees `running`
    // and sends its request; after the cut connection the state is read again until `restarting`
    // turns up, which becomes the refusal.
    const state = () => (left.length > 1 ? left.shift()! : left[0]!);
    const hooks = states.length > 0 ? { managedEngineState: state } : {};
    const cut = (response: ServerResponse) => response.destroy();
    const { disposals, reload } = await managedServer(t, { [DISPOSE]: cut }, hooks);
    await assert.rejects(reload(project), { status: 503, code });
    assert.equal(disposals(), asked);
  });
}

test("an engine that hangs doesn't hold up all later reloads", { timeout: 60_000 }, async (t) => {
  const answers = [() => {}]; // no response to the first reload
  const accept = (response: ServerResponse) => response.end("true");
  const { reload } = await managedServer(t, {
    [DISPOSE]: (response: ServerResponse) => (answers.shift() ?? accept)(response),
  });
  // Taken before the mock is in place, since the replacement calls it and would otherwise call
  // itself.
  const { timeout } = AbortSignal;
  const hurried = t.mock.method(AbortSignal, "timeout", () => timeout(100));
  const first = reload(project);
  await assert.rejects(first, { status: 503, code: "opencode_engine_unreachable" });
  // The second reload gets its normal limit back. It succeeds because the queue goes on after a
  // failed job.
  hurried.mock.restore();
  await reload(project);
});

for (const { title, answers, isSupervised, refusal, done } of [
  {
    title: "an engine that read something foreign is stopped",
    answers: FOREIGN,
    isSupervised: true,
    refusal: {
      status: 409,
      code: "engine_not_isolated",
      details: { reasons: ["The skill stranger came from /home/me/SKILL.md."] },
    },
    done: ["stopped"],
  },
  {
    title: "an engine that doesn't say what it read is started again",
    answers: UNREADABLE,
    isSupervised: true,
    refusal: { status: 503, code: "opencode_engine_restarting" },
    done: ["restarted"],
  },
  {
    title: "nobody promises a restart where nobody would do it",
    answers: UNREADABLE,
    isSupervised: false,
    refusal: { status: 503, code: "opencode_engine_unreachable" },
    done: [],
  },
]) {
  test(`after a reload, ${title}`, async (t) => {
    t.mock.method(console, "error", () => {});
    const seen: string[] = [];
    const held = { isAlive: () => true, restart: () => seen.push("restarted") };
    const { reload } = await managedServer(t, answers, {
      // The stop hook is there in each case, so an empty `done` shows that it wasn't called.
      // Without supervision there is no `held` engine to restart, and the refusal says unreachable
      // instead of restarting.
      stopManagedEngine: async () => void seen.push("stopped"),
      ...(isSupervised && { managedEngine: () => held, managedEngineState: () => "running" }),
    });
    await assert.rejects(reload(project), refusal);
    assert.deepEqual(seen, done);
  });
}
