/*
 * Drives the terminal channels as a page would. Most tests use pages and terminals that only
 * record what happens to them, with the timers under the test's control where batches or pauses
 * matter. The last two start a real shell through the native library and are skipped on Windows.
 */
import assert from "node:assert/strict";
import { EventEmitter, once } from "node:events";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import type { IPtyForkOptions } from "@lydell/node-pty";
import { temporaryFolder } from "@ombrelay/foundation/testing/temporary-folder";
import { createTerminals, defaultTerminalShell } from "./terminals.ts";

/**
 * `send` keeps each payload and also emits it under its channel name, so a test can read the
 * pushes afterwards or wait for one of them.
 */
function createPage(id: number) {
  const events = new EventEmitter();
  let isDestroyed = false;
  const pushes: Record<string, unknown>[] = [];
  const sender = {
    id,
    isDestroyed: () => isDestroyed,
    once: events.once.bind(events),
    send(channel: string, payload: Record<string, unknown>) {
      pushes.push(payload);
      events.emit(channel, payload);
    },
  };
  const destroy = () => {
    // Set before the event, so that whoever asks from then on sees a page that is gone.
    isDestroyed = true;
    events.emit("destroyed");
  };
  return { sender, events, pushes, destroy };
}

/** Terminals that only record what is done to them. */
function setUp(realHome = "/home/ada") {
  // Each entry begins with the terminal's number in order of spawning, which here matches the
  // number in its `term_` id.
  const calls: string[] = [];
  const spawned: { options: IPtyForkOptions; events: EventEmitter }[] = [];
  const { channels } = createTerminals({
    platform: "linux",
    env: {},
    realHome,
    loadSpawn: async () => (_shell, options) => {
      const events = new EventEmitter();
      // `push` returns the new length, so the first terminal is number 1.
      const number = spawned.push({ options, events });
      const listen = (name: string) => (listener: (value: never) => void) => {
        events.on(name, (value) => listener(value as never));
        return { dispose() {} };
      };
      return {
        write: (data) => calls.push(`${number} write ${data}`),
        resize: (cols, rows) => calls.push(`${number} resize ${cols}x${rows}`),
        kill: () => calls.push(`${number} kill`),
        pause: () => calls.push(`${number} pause`),
        resume: () => calls.push(`${number} resume`),
        onData: listen("data"),
        onExit: listen("exit"),
      };
    },
  });
  return { channels, create: channels["ombrelay:terminal:create"], calls, spawned };
}

test("a terminal has a usable size and starts in a folder that exists", async (t) => {
  const folder = await temporaryFolder(t, { file: "" });
  const { create, spawned } = setUp();
  // A size of 10 by 2 is raised to 20 by 5, 120.7 is rounded down, and the text "9" is no number,
  // so the usual 24 rows apply. A file can't be a working folder, so the home folder is used.
  for (const [asked, expected] of [
    [undefined, [80, 24, "/home/ada"]],
    [{ cols: 10, rows: 2, cwd: folder }, [20, 5, folder]],
    [{ cols: 120.7, rows: "9", cwd: join(folder, "file") }, [120, 24, "/home/ada"]],
  ]) {
    await create(createPage(1), asked);
    const { cols, rows, cwd } = spawned.at(-1)!.options;
    assert.deepEqual([cols, rows, cwd], expected);
  }
});

test("only its own page uses a terminal, and a closed page takes only its own along", async () => {
  const { channels, create, calls } = setUp();
  const [first, second] = [createPage(1), createPage(2)];
  assert.deepEqual(await create(first), { terminalId: "term_1" });
  await create(second);
  await create(first);
  // Both pages try the same on a terminal that belongs to the second. Of the eight calls two get
  // through: the text "ls", and the size of 0 by 0, raised to 20 by 5. The number 7 and the size
  // with NaN are dropped even for the owner.
  for (const page of [first, second]) {
    channels["ombrelay:terminal:write"](page, "term_2", "ls");
    channels["ombrelay:terminal:write"](page, "term_2", 7);
    channels["ombrelay:terminal:resize"](page, "term_2", 0, 0);
    channels["ombrelay:terminal:resize"](page, "term_2", Number.NaN, 30);
  }
  // Ignored, since the page is not the owner. Closing that page then ends numbers 1 and 3 and
  // leaves 2 running.
  channels["ombrelay:terminal:kill"](first, "term_2");
  first.destroy();
  assert.deepEqual(calls, ["2 write ls", "2 resize 20x5", "1 kill", "3 kill"]);
});

test("no shell starts for a page that closed while its folder was looked up", async () => {
  const { create, spawned } = setUp();
  const page = createPage(1);
  // Not awaited, so the page is destroyed while the request still waits for its folder.
  const creating = create(page, { cwd: "." });
  page.destroy();
  await assert.rejects(async () => creating, /window closed/);
  assert.deepEqual(spawned, []);
});

test("an echo is pushed at once, a flood in batches, and all of it before the exit", async (t) => {
  // The clock stands still between ticks, so letters written in a row fall into the same batch.
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const { create, spawned } = setUp();
  const page = createPage(1);
  await create(page);
  const { events } = spawned[0]!;
  const write = (text: string) => [...text].map((letter) => events.emit("data", letter));
  // "a" goes out at once and starts the timer, and "bc" waits for it. Sending "bc" starts another
  // timer, which the ticks let run out with nothing waiting, so "d" goes out at once again. The
  // exit then sends "ef" without waiting for a timer.
  write("abc");
  t.mock.timers.tick(100);
  t.mock.timers.tick(100);
  write("def");
  events.emit("exit", { exitCode: 3 });
  const pushed = page.pushes.map(({ data, exitCode }) => data ?? exitCode);
  assert.deepEqual(pushed, ["a", "bc", "d", "ef", 3]);
});

test("a program that prints without end is held up, so that the page can take a Ctrl+C", async (t) => {
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const { create, spawned, calls } = setUp();
  await create(createPage(1));
  const print = (line: string) => spawned[0]!.events.emit("data", line.repeat(1_000_000));
  // 7 million characters with 142 line ends in the first 1000 count as 7 × (1 + 142 × 12 / 1000),
  // about 18.9 million, which is below the limit of 24 million.
  print("a row\r\n");
  assert.deepEqual(calls, []);
  // Only 3 million characters, but with 333 line ends in the first 1000 they count as about 15
  // million. The sum of about 33.9 million passes the limit.
  print("y\r\n");
  assert.deepEqual(calls, ["1 pause"]);
  // The surplus of about 9.9 million is drawn at 2,500 a millisecond, so the pause lasts 4 seconds
  // at most.
  t.mock.timers.tick(10_000);
  assert.deepEqual(calls, ["1 pause", "1 resume"]);
});

test("the shell is the member's own, or the system's usual one", () => {
  assert.equal(defaultTerminalShell("win32", { COMSPEC: "cmd.exe", SHELL: "sh" }), "cmd.exe");
  // `SHELL` is passed over on Windows even when `COMSPEC` is missing.
  assert.equal(defaultTerminalShell("win32", { SHELL: "sh" }), "powershell.exe");
  const onShare = defaultTerminalShell("win32", { COMSPEC: "cmd.exe" }, String.raw`\\nas\team`);
  assert.equal(onShare, "powershell.exe");
  assert.equal(defaultTerminalShell("darwin", {}), "/bin/zsh");
  assert.equal(defaultTerminalShell("linux", { SHELL: "" }), "/bin/bash");
});

async function realTerminals(t: TestContext, SHELL: string) {
  // The app's own setting is put in here so that the test can see it missing from the shell.
  const env = { SHELL, PATH: process.env["PATH"], OPENCODE_CONFIG: "/the/app's.json" };
  return createTerminals({ platform: "linux", env, realHome: await temporaryFolder(t) }).channels;
}

const onPosix = { skip: process.platform === "win32" };

test("a real shell sees its size and variables, and its exit is reported", onPosix, async (t) => {
  const channels = await realTerminals(t, "/bin/sh");
  const page = createPage(1);
  // Closing the page kills the shell if the test fails before `exit 7` runs.
  t.after(page.destroy);
  const { terminalId } = await channels["ombrelay:terminal:create"](page);
  channels["ombrelay:terminal:resize"](page, terminalId, 101, 33);
  // `stty size` prints the rows before the columns. The final `\r` is what the Enter key sends.
  const line =
    'echo "$(stty size) $TERM $COLORTERM $OMBRELAY_TERMINAL[$OPENCODE_CONFIG]"; exit 7\r';
  channels["ombrelay:terminal:write"](page, terminalId, line);
  // Waiting output is pushed before the exit, so `pushes` is complete once this resolves.
  const [{ exitCode }] = await once(page.events, "ombrelay:terminal:exit");
  assert.equal(exitCode, 7);
  // The output may come in several pieces, and the terminal may echo the typed line too, so the
  // pattern looks for the expanded values in the joined text. The empty brackets show that the
  // app's setting was removed.
  assert.match(
    page.pushes.map(({ data }) => data).join(""),
    /33 101 xterm-256color truecolor 1\[\]/,
  );
});

test("a missing shell fails the request", onPosix, async (t) => {
  const channels = await realTerminals(t, "/no/such/shell");
  await assert.rejects(async () => channels["ombrelay:terminal:create"](createPage(1)), /ENOENT/);
});
