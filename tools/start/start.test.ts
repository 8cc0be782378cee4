/*
 * Runs the real start command as a child process and judges it from outside, by its printed lines,
 * its exit code and what it leaves behind. The helper `start` lays a temporary folder, spawns
 * `start.mjs` on a data folder inside it and registers the clean-up, so a test only has to read
 * the output and await the exit. Where a folder is closed to writing, the app is also launched
 * directly, to compare its message with the command's. The choice of the usual data folder is
 * tested by a plain call, without a process.
 */
import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync } from "node:fs";
import { chmod, mkdir, mkdtemp, readdir, realpath, rm } from "node:fs/promises";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { homedir, tmpdir } from "node:os";
import { join } from "node:path";
import { createInterface } from "node:readline";
import { text } from "node:stream/consumers";
import { type TestContext, test } from "node:test";
import { isRunning } from "@ombrelay/foundation/process/is-running";
import { temporaryFolder } from "@ombrelay/foundation/testing/temporary-folder";
import { launchApp, waitFor } from "desktop-stand-in";
import { connectPlaywright } from "../app-tests/connect.ts";
import { usualDataFolder } from "./options.ts";
import { DESKTOP } from "./places.ts";

/**
 * The arguments come from a function because the folder's path is only known once it is made.
 * `prepare` runs before the program does, so it can lay out or close folders that the start will
 * meet.
 */
async function start(
  t: TestContext,
  args: (folder: string) => string[],
  env: NodeJS.ProcessEnv = {},
  prepare: (folder: string) => Promise<unknown> = async () => {},
) {
  // The temporary folder may lie behind a link, as on macOS. The program prints resolved paths, so
  // the expected ones must be resolved too.
  const folder = await realpath(await mkdtemp(join(tmpdir(), "start-")));
  const callersHome = join(folder, "callers-home");
  await Promise.all([mkdir(callersHome), mkdir(join(folder, "Taxes"))]);
  await prepare(folder);
  const program = join(import.meta.dirname, "start.mjs");
  const running = spawn(
    process.execPath,
    [program, "--data", join(folder, "data"), ...args(folder)],
    {
      env: {
        ...process.env,
        STAND_IN_MODEL_URL: "",
        HOME: callersHome,
        XDG_CONFIG_HOME: callersHome,
        ...env,
      },
      stdio: ["ignore", "pipe", "pipe"],
    },
  );
  // Listens from the beginning, so an exit that comes before a test awaits it isn't missed.
  const exited = once(running, "exit");
  // The folder goes only after the process has exited, which could still write into it. Killing
  // one that has already ended does no harm.
  t.after(async () => {
    running.kill();
    await exited;
    await rm(folder, { recursive: true, maxRetries: 10 });
  });
  // `complaint` starts reading at once, so a full pipe can't block the program. It resolves when
  // stderr closes.
  return { folder, callersHome, running, exited, complaint: text(running.stderr) };
}

test("one command opens the app in the named folder, and Ctrl-C leaves nothing running", async (t) => {
  // Port 0 lets the system choose, so the test doesn't collide with a viewer that is already open.
  const options = (folder: string) => [
    "--json",
    "--port",
    "0",
    "--workspace",
    join(folder, "Taxes"),
  ];
  const { folder, callersHome, running, exited, complaint } = await start(t, options);
  // One iterator serves the whole test, so each call of `nextLine` goes on where the last one
  // stopped. When the output ends early, the test fails with what stderr said.
  const lines = createInterface({ input: running.stdout })[Symbol.asyncIterator]();
  const nextLine = async (): Promise<string> =>
    (await lines.next()).value ?? assert.fail(await complaint);

  // The order is part of what is tested: first the viewer's address, then the line of JSON.
  const viewer = (await nextLine()).replace("Open ", "");
  const { debugging, cloud, home, userData, pid } = JSON.parse(await nextLine());
  assert.equal(home, join(folder, "data", "home"));
  assert.ok(userData.startsWith(home) && existsSync(userData));
  for (const address of [viewer, cloud]) assert.ok((await fetch(address)).ok, address);

  const { page } = await connectPlaywright(debugging);
  // Asked through the page's own bridge, because the printed JSON is read here only for the app's
  // `pid`, not the engine's.
  const boot = await page.evaluate<{ engine: { pid: number; projectDir: string } }>(
    '__OMBRELAY_DESKTOP__.invokeDesktop("runtimeBootstrap")',
  );
  assert.equal(boot.engine.projectDir, join(folder, "Taxes"));

  // The signal goes to the start command alone, whereas a terminal's Ctrl-C reaches the whole
  // group. The command has to end the app and the engine itself.
  running.kill("SIGINT");
  // An exit code of 0 and no signal: the command ended by itself and wasn't killed.
  assert.deepEqual(await exited, [0, null]);
  for (const gone of [pid, boot.engine.pid]) {
    await waitFor("the app and its engine to be gone", () => !isRunning(gone));
  }
  await assert.rejects(fetch(debugging), "its Chromium has ended too");
  // The caller's home and `XDG_CONFIG_HOME` both point here, so a file that missed the data folder
  // would show up.
  assert.deepEqual(await readdir(callersHome), []);
});

test("a mistake ends the start with a sentence that says what to do", async (t) => {
  // Refuses every request, so the case of the wrong key needs no real model.
  const model = createServer((_, response) => response.writeHead(401).end("{}"));
  await once(model.listen(0, "127.0.0.1"), "listening");
  t.after(() => model.close());
  const address = `http://127.0.0.1:${(model.address() as AddressInfo).port}`;
  const wrongKey = { STAND_IN_MODEL_URL: address, STAND_IN_MODEL: "m", STAND_IN_MODEL_KEY: "k" };

  // The third case names the folder that contains `data`, so the project would hold the app's own
  // files.
  const mistakes: { args(folder: string): string[]; env?: NodeJS.ProcessEnv; says: RegExp }[] = [
    { args: () => ["--port", "http"], says: /^--port takes a number/ },
    {
      args: () => ["--workspace", "/no/such"],
      says: /^There is no folder .+ Name one that exists/,
    },
    { args: (folder) => ["--workspace", folder], says: /holds the app's own data.+ after --data/ },
    { args: () => [], env: wrongKey, says: /refuses the key\. Check STAND_IN_MODEL_KEY/ },
  ];
  // The cases can run side by side because each start gets a folder of its own.
  await Promise.all(
    mistakes.map(async ({ args, env, says }) => {
      const { exited, complaint } = await start(t, args, env);
      assert.deepEqual(await exited, [1, null]);
      assert.match(await complaint, says);
    }),
  );
});

test("where the app can't keep anything, it names the folder and what opens it", {
  skip: process.getuid?.() === 0 && "to root no file is closed",
}, async (t) => {
  const placeIn = (folder: string) => join(folder, "data/home/.config");
  const { folder, exited, complaint } = await start(
    t,
    () => [],
    {},
    async (folder) => {
      await mkdir(placeIn(folder), { recursive: true });
      // The owner may still read and enter the folder, but not write in it.
      await chmod(placeIn(folder), 0o500);
    },
  );
  const place = placeIn(folder);
  const sentence = `${place} can only be read. Unless that is on purpose, run in a terminal: chmod u+rwX '${place}'`;
  assert.deepEqual(await exited, [1, null]);
  // Compared whole, so a stack trace or a second message would fail the test.
  assert.equal(await complaint, `${sentence}\n`);

  // The app is launched on the same home without the start command, which shows that it makes this
  // check itself. It may print more around the sentence, so that is only searched for.
  let printed = "";
  const app = launchApp({
    app: join(DESKTOP, "shell/main.ts"),
    home: join(folder, "data/home"),
    headless: true,
    onOutput: (text) => (printed += text),
  });
  assert.equal(await app.exited, 1);
  assert.match(printed, /the app can't start: /);
  assert.ok(printed.includes(sentence));
});

test("whoever may not write beside the sources keeps their data at home", {
  skip: process.getuid?.() === 0 && "no folder is closed to root",
}, async (t) => {
  const folder = await temporaryFolder(t);
  assert.equal(usualDataFolder(folder), join(folder, ".data"));
  // With no `.data` there yet, the closed root decides.
  await chmod(folder, 0o500);
  assert.equal(usualDataFolder(folder), join(homedir(), ".plenvo-data"));
  // Now the root is open again and only `.data` is closed, which shows that an existing folder is
  // tested itself.
  await chmod(folder, 0o700);
  await mkdir(join(folder, ".data"), { mode: 0o500 });
  assert.equal(usualDataFolder(folder), join(homedir(), ".plenvo-data"));
});
