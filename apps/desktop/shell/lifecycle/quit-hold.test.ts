/*
 * Tests holdQuit together with the real createShutdown, on an event emitter that plays the app.
 * Whatever the app or the hold does is noted in `seen`, so the asserts check the order as well as
 * the events. A test ends the runtime's stop by hand through `runtimeStop` and moves the mocked
 * setTimeout to reach the time limit, while setImmediate stays real because the final quit is sent
 * through it.
 */
import assert from "node:assert/strict";
import { EventEmitter } from "node:events";
import { type TestContext, test } from "node:test";
import { setImmediate as nextTurn } from "node:timers/promises";
import { holdQuit } from "./quit-hold.ts";
import { createShutdown } from "./shutdown.ts";

function setUp(
  t: TestContext,
  others: (() => Promise<unknown>)[] = [],
  mayQuit: () => true | Promise<boolean> = () => true,
) {
  t.mock.method(console, "warn", () => {});
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const seen: string[] = [];
  const runtimeStop = Promise.withResolvers<void>();
  const app = Object.assign(new EventEmitter(), {
    // The emitter calls its listeners synchronously, so `refused` is settled when emit returns,
    // and "quit" is noted only for a quit that nobody held back.
    quit() {
      let refused = false;
      app.emit("before-quit", { preventDefault: () => (refused = true) });
      if (!refused) seen.push("quit");
    },
    exit: (code?: number) => void seen.push(`exit ${code}`),
    relaunch: (options?: { args?: string[] }) =>
      void seen.push(options?.args?.includes("--reset") ? "reset" : "relaunch"),
  });
  const shutdown = createShutdown({
    disposeRuntime() {
      seen.push("dispose");
      return runtimeStop.promise;
    },
    others,
  });
  const hold = holdQuit({
    app,
    mayQuit,
    shutDown: shutdown.shutDownForQuit,
    shutDownAlready: shutdown.runtimeDisposedForQuit,
    showShutdown: () => seen.push("screen"),
    endNow: () => seen.push("end now"),
  });
  return { app, hold, seen, runtimeStop, shutdown };
}

/**
 * The shutdown's own quit can be queued behind the first turn, so a second one is awaited.
 */
const settle = () => nextTurn().then(() => nextTurn());

for (const ending of ["resolve", "reject"] as const) {
  test(`two quits run one shutdown and wait for it (${ending})`, async (t) => {
    const { app, seen, runtimeStop } = setUp(t, [() => Promise.reject(new Error("beside it"))]);
    app.quit();
    app.quit();
    await settle();
    // The second quit finds the hold in place, so neither the screen nor the stop comes twice.
    assert.deepEqual(seen, ["screen", "dispose"]);
    runtimeStop[ending]();
    await settle();
    // The finished shutdown has cleared its limit, so no "exit 0" may follow.
    t.mock.timers.tick(10_000);
    assert.deepEqual(seen, ["screen", "dispose", "quit"]);
  });
}

test("a quit that the member refuses leaves the app running, until a later one or a relaunch", async (t) => {
  for (const ending of ["quit", "relaunch"] as const) {
    // The first quit is refused and the next would be allowed. A noted relaunch skips the
    // question, which leaves one answer unused in that round.
    const answers = [false, true];
    const { app, hold, seen } = setUp(t, [], async () => answers.shift()!);
    app.quit();
    await settle();
    hold.reopen();
    assert.deepEqual([hold.quitting(), seen], [false, []]);
    if (ending === "relaunch") app.relaunch();
    app.quit();
    await settle();
    assert.deepEqual(seen.slice(-2), ["screen", "dispose"]);
    assert.equal(answers.length, ending === "relaunch" ? 1 : 0);
    // The next round calls setUp with the same context, and timers that are still mocked can't be
    // enabled again.
    t.mock.reset();
  }
});

test("a shutdown that never ends is cut off after ten seconds", (t) => {
  const { app, seen } = setUp(t);
  app.quit();
  t.mock.timers.tick(9_999);
  assert.deepEqual(seen, ["screen", "dispose"]);
  t.mock.timers.tick(1);
  assert.deepEqual(seen.slice(2), ["end now", "exit 0"]);
});

test("a quit during an update's shutdown waits for it", async (t) => {
  const { app, seen, runtimeStop, shutdown } = setUp(t);
  // Started before any quit, so "dispose" precedes "screen". The held quit then joins the same
  // stop instead of beginning another.
  void shutdown.shutDownForQuit();
  app.quit();
  await settle();
  assert.deepEqual(seen, ["dispose", "screen"]);
  runtimeStop.resolve();
  await settle();
  assert.deepEqual(seen.slice(2), ["quit"]);
});

test("a quit after an update's shutdown is not held, and a start then adds no relaunch", async (t) => {
  const { app, hold, seen, runtimeStop, shutdown } = setUp(t);
  runtimeStop.resolve();
  await shutdown.shutDownForQuit();
  app.quit();
  hold.reopen();
  assert.deepEqual([hold.quitting(), seen], [true, ["dispose", "quit"]]);
});

// A start adds a relaunch only if none is noted yet, or if it raises a plain one to a reset. In
// the first row the second start therefore adds nothing and the third adds "reset".
for (const { relaunched, starts, relaunches } of [
  { starts: [[], [], ["--reset"]], relaunches: ["relaunch", "reset"] },
  { starts: [["--reset"], [], ["--reset"]], relaunches: ["reset"] },
  { relaunched: true, starts: [[]], relaunches: ["relaunch"] },
]) {
  test(`starts during the quit ${JSON.stringify(starts)} give ${relaunches}`, (t) => {
    const { app, hold, seen } = setUp(t);
    if (relaunched) app.relaunch();
    app.quit();
    for (const commandLine of starts) hold.reopen(commandLine);
    assert.deepEqual(
      seen.filter((step) => step !== "screen" && step !== "dispose"),
      relaunches,
    );
  });
}
