import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { once } from "node:events";
import { join } from "node:path";
import { test } from "node:test";
import { pathToFileURL } from "node:url";
import { basicCredentials } from "../../core/engine-client/addresses.ts";
import { until } from "../../testing/until.ts";
import type { EngineExit } from "./engine-child.ts";
import { createManagedOpencodeServer, type ManagedOpencodeOptions } from "./process.ts";
import { createEnginePlace } from "./testing/stand-in-engine.ts";

/**
 * Any response counts, even a 401, so no credentials are needed. Only a fetch that rejects, as
 * when nothing listens, gives false.
 */
const answers = (url: string) =>
  fetch(url).then(
    () => true,
    () => false,
  );

const untilGone = (url: string) => until(async () => !(await answers(url)));

test("an engine is reached with the credentials of its run until it is closed", async (t) => {
  const place = await createEnginePlace(t);
  // The second engine supplies credentials that have the right form but belong to another run.
  const [engine, other] = await Promise.all([place.start(), place.start()]);
  const { url, username, password, execution } = engine;
  for (const secret of [username, password]) assert.match(secret, /^[\da-f]{64}$/);
  assert.notEqual(password, other.password);
  // The address is the first engine's whichever server is passed; only the credentials differ.
  const ask = (server: typeof engine) => {
    const authorization = basicCredentials(server.username, server.password) ?? "";
    return fetch(`${url}/path`, { headers: { authorization } });
  };
  assert.equal((await ask(engine)).status, 200);
  assert.equal((await ask(other)).status, 401);

  // The names of variables may be shown, but not the values that are secret.
  const shown = JSON.stringify(execution);
  assert.ok(shown.includes("OMBRELAY_SERVER_URL"));
  for (const secret of [username, password, "the server's token"]) {
    assert.ok(!shown.includes(secret));
  }

  const exits: EngineExit[] = [];
  engine.onExit((exit) => exits.push(exit));
  assert.equal(engine.isAlive(), true);
  const closed = engine.close();
  // Checked before the close is awaited: the handle stops counting as alive as soon as the end is
  // asked for.
  assert.equal(engine.isAlive(), false);
  await closed;
  // A listener that is added after the exit is told as well, hence two equal entries below. Code 0
  // without a signal shows that the engine ended by itself and wasn't killed.
  engine.onExit((exit) => exits.push(exit));
  const output = `opencode server listening on ${url}\n`;
  assert.deepEqual(exits, Array(2).fill({ code: 0, signal: null, output }));
  await untilGone(url);
});

/**
 * Only prints the line that untilReady looks for. Nothing listens on 4096, so these scripts can't
 * collide over the port.
 */
const GREETS = `console.log("opencode server listening on http://127.0.0.1:4096");`;
/**
 * Keeps the script running. Without it the process would end after printing, and a case could fail
 * with "exited" instead of its own reason.
 */
const STAYS = "setInterval(() => {}, 1000);";

type Failing = { title: string; script?: string; options?: ManagedOpencodeOptions; error: object };
/**
 * In the first case the line has no line break, so untilReady holds it back, though the address up
 * to ":40" would parse, and the 300 ms run out. In the last, the script names port 4096 at each
 * start, so five engines are started and closed before the error.
 */
const failing: Failing[] = [
  {
    title: "never says that it listens",
    script: `process.stdout.write("opencode server listening on http://127.0.0.1:40"); ${STAYS}`,
    options: { timeoutMs: 300 },
    error: { kind: "timeout", message: "Timeout waiting for OpenCode server after 300ms" },
  },
  {
    title: "says no address",
    script: `console.log("opencode server listening"); ${STAYS}`,
    error: { kind: "spawn_failed" },
  },
  {
    title: "ends at once",
    script: `console.error("\\x1b[31mThe database is locked.\\x1b[0m"); process.exitCode = 3;`,
    error: {
      kind: "exited",
      message: "OpenCode server exited with code 3\nThe database is locked.\n",
      output: "The database is locked.\n",
    },
  },
  {
    title: "isn't there",
    options: { bin: "no-engine" },
    error: {
      kind: "spawn_failed",
      message: "Failed to start OpenCode server: no-engine is not installed",
    },
  },
  {
    title: "has no folder to work in",
    options: { cwd: "/no/folder" },
    error: {
      kind: "spawn_failed",
      message: "Failed to start OpenCode server: the folder /no/folder is missing",
    },
  },
  {
    title: "takes an excluded port each time",
    script: `${GREETS} ${STAYS}`,
    options: { excludedPorts: [4096] },
    error: { kind: "spawn_failed", message: "The engine took an excluded port five times" },
  },
];
for (const { title, script, options, error } of failing) {
  test(`an engine that ${title} fails the start with the reason`, async (t) => {
    const place = await createEnginePlace(t);
    const bin = script === undefined ? place.options.bin : await place.program(script);
    // Only the listed properties are compared, so a case that gives just a kind leaves the message
    // open.
    await assert.rejects(place.start({ bin, ...options }), {
      name: "ManagedOpencodeStartError",
      ...error,
    });
  });
}

test("the engine's address is read whole, in the form in which it can be used", async (t) => {
  const place = await createEnginePlace(t);
  // The address comes in two pieces, ":40" and 50 ms later "96" with a colour code, and must be
  // read as 4096. The unfinished warning on stderr is buffered apart from stdout, so it can't end
  // up in front of the line. The host ::1 then gets its brackets, without which the URL wouldn't
  // parse.
  const bin = await place.program(`
    process.stderr.write("a warning without a line break");
    process.stdout.write("Hello\\nopencode server listening on http://::1:40");
    setTimeout(() => console.log("96\\x1b[0m"), 50); ${STAYS}`);
  assert.equal((await place.start({ bin })).url, "http://[::1]:4096");
});

test("a port that is asked for is used, though it is excluded for others", async (t) => {
  const place = await createEnginePlace(t);
  // Prints the port from its own arguments, so the address proves that 4097 was passed on. A given
  // port goes straight to startOnce, past the check of excluded ports.
  const bin = await place.program(`
    const port = process.argv[process.argv.indexOf("--port") + 1];
    console.log("opencode server listening on http://127.0.0.1:" + port); ${STAYS}`);
  const engine = await place.start({ bin, port: 4097, excludedPorts: [4097] });
  assert.equal(engine.url, "http://127.0.0.1:4097");
});

test("an engine that ignores its end is ended, and so is the one a script started", async (t) => {
  const place = await createEnginePlace(t);
  // The script hands its arguments and its output streams to the real engine, whose line is thus
  // read as if the script had printed it. Ending only the script would leave that engine running.
  const bin = await place.program(`
    import { spawnSync } from "node:child_process";
    spawnSync(${JSON.stringify(place.options.bin)}, process.argv.slice(2), { stdio: "inherit" });`);
  const engine = await place.start({ bin, faults: "ignore-stop" });
  // Without this check, an engine that never answered would pass as gone below.
  assert.equal(await answers(engine.url), true);
  await engine.close();
  await untilGone(engine.url);
});

test("a stop ends an engine that isn't ready yet", async (t) => {
  const place = await createEnginePlace(t);
  const stopping = new AbortController();
  const start = place.start({ faults: "never-ready", signal: stopping.signal });
  const reason = new Error("The server stops.");
  // A signal that is aborted beforehand would fail the first check in startOnce, so the abort is
  // put off by a turn of the event loop.
  setImmediate(() => stopping.abort(reason));
  await assert.rejects(start, reason);
});

test("an engine ends with a server that was killed", async (t) => {
  const place = await createEnginePlace(t);
  // The server runs in a process of its own, because SIGKILL gives it no chance to clean up: its
  // engine has to be ended from outside it.
  const server = await place.program(`
    import { createManagedOpencodeServer } from ${JSON.stringify(pathToFileURL(join(import.meta.dirname, "process.ts")))};
    const { url } = await createManagedOpencodeServer(${JSON.stringify(place.options)});
    console.log(url);`);
  const running = spawn(process.execPath, [server], { stdio: ["ignore", "pipe", "inherit"] });
  // The address is printed only after the start has resolved, so the engine is ready once data
  // arrives.
  const [printed] = await once(running.stdout, "data");
  const url = String(printed).trim();
  assert.equal(await answers(url), true);
  running.kill("SIGKILL");
  await untilGone(url);
});

test("the end of what an engine wrote is kept, as plain text", async (t) => {
  const place = await createEnginePlace(t);
  // The 20,000 characters exceed the 8192 that may be kept, so the cut must fall among them and
  // spare the later lines. The window title and the colours must vanish. With no timer the script
  // ends by itself.
  const bin = await place.program(`
    console.log("x".repeat(20_000));
    console.log("\\x1b]0;a title\\x07the \\x1b[1;31mlast\\x1b[0m line");
    ${GREETS}`);
  const engine = await createManagedOpencodeServer({ ...place.options, bin });
  const { output } = await new Promise<EngineExit>((tell) => engine.onExit(tell));
  assert.ok(output.length <= 8192);
  assert.match(output, /^x+\nthe last line\nopencode server listening on \S+\n$/);
  // Closing must also resolve for an engine that has already exited.
  await engine.close();
});
