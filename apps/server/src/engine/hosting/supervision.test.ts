/*
 * Drives the restart plan with made-up times and the supervisor with fake engines, so no process
 * runs and no test waits out a real delay. The supervisor tests share one harness: a test makes
 * the first engine exit, or calls the supervisor, then awaits a promise that settles at the first
 * outcome. It then compares the ordered list of events, in which each attempt to start adds
 * "starts" and each outcome adds its own name.
 */
import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import type { EngineExit } from "./engine-child.ts";
import { EngineIsolationError } from "./isolation.ts";
import type { ManagedOpencodeServer } from "./process.ts";
import { createRestartPlan } from "./restart-plan.ts";
import { superviseEngine } from "./supervision.ts";

const SECOND = 1000;

// The clock moves only by the waits handed out: 1 + 2 + 4 + 8 + 16 + 30 + 30 + 30 = 121 s, so the
// ninth request, at 121 s, is the one that gets no wait.
test("an engine that ends at each start is tried for two minutes, ever less often", () => {
  const next = createRestartPlan();
  const waits: number[] = [];
  for (let now = 0; ; ) {
    const { waitMs, ...rest } = next({ now, livedMs: 0 });
    if (waitMs === undefined) {
      assert.deepEqual(rest, { restarts: 8, withinMs: 121 * SECOND });
      break;
    }
    waits.push(waitMs / SECOND);
    now += waitMs;
  }
  assert.deepEqual(waits, [1, 2, 4, 8, 16, 30, 30, 30]);
});

// Two ways to break a series: an engine that lived 61 s gets the first wait of one second again
// each time, and one that lived only 59 s is still restarted when its exits lie 200 s apart.
test("only restarts that follow each other count", () => {
  const afterLongRuns = createRestartPlan();
  const seldom = createRestartPlan();
  for (let count = 0; count < 10; count += 1) {
    const now = count * 200 * SECOND;
    assert.equal(afterLongRuns({ now, livedMs: 61 * SECOND }).waitMs, SECOND);
    assert.ok(seldom({ now, livedMs: 59 * SECOND }).waitMs, `restart ${count}`);
  }
});

/** Fake engines that exit when the test says so; each start takes the next of `starts`. */
function superviseFakes(t: TestContext, starts: (Error | "ready" | "never ready")[]) {
  const said = t.mock.method(console, "error", () => {});
  t.mock.method(console, "info", () => {});
  const events: string[] = [];
  // Settles at the first event other than "starts", or once a start hangs. Later calls to resolve
  // change nothing, so a test must await it before it reads the events.
  const told = Promise.withResolvers<void>();
  const tell = (event: string) => {
    events.push(event);
    if (event !== "starts") told.resolve();
  };

  function createEngine(number: number) {
    // A promise, so a listener added after the exit is still told. The supervisor depends on that,
    // as it calls onExit anew for each engine.
    const exited = Promise.withResolvers<EngineExit>();
    let isAlive = true;
    const exit = (output = "") => {
      isAlive = false;
      exited.resolve({ code: 1, signal: null, output });
    };
    const engine = {
      url: `engine ${number}`,
      isAlive: () => isAlive,
      onExit: (listener: (exit: EngineExit) => void) => void exited.promise.then(listener),
      async close() {
        exit();
      },
    } as ManagedOpencodeServer;
    return { engine, exit };
  }

  const first = createEngine(1);
  const supervision = superviseEngine({
    engine: first.engine,
    async start(signal) {
      events.push("starts");
      // Once the list is used up, each start succeeds. A test thus lists only the failures that
      // come first.
      const how = starts.shift() ?? "ready";
      if (how instanceof Error) throw how;
      if (how === "ready") return createEngine(2).engine;
      // Settles only by the abort, as a start under way must when supervision ends. Without that
      // listener, end() would wait forever.
      return new Promise((_, reject) => {
        signal.addEventListener("abort", () => reject(signal.reason));
        told.resolve();
      });
    },
    onRestarted: () => tell("restarted"),
    onGaveUp: tell,
    times: { backoffMs: [0], giveUpAfterMs: 0 },
  });
  // Ends the supervisor's loop even when an assertion fails. Ending it twice is harmless, since a
  // second abort does nothing.
  t.after(supervision.end);
  return { first, supervision, events, told: told.promise, said };
}

/**
 * With `unanswered` true the supervisor treats the error like any failed start and tries again;
 * with false it gives up at once as "not_isolated".
 */
const refusal = (unanswered: boolean) =>
  new EngineIsolationError({ reasons: ["The skill s came from /."], unanswered, exited: false });

// One exit leads to three starts: the port error, the unanswered check, then engine 2. Failed
// starts are retried inside the supervisor without another exit.
test("an engine that ended is followed by another, also when a start fails in between", async (t) => {
  const written = t.mock.method(process.stderr, "write", () => true);
  const starts = [new Error("The port is taken."), refusal(true)];
  const { first, supervision, events, told, said } = superviseFakes(t, starts);
  assert.equal(supervision.state(), "running");
  first.exit("what the member typed\n");
  await told;
  assert.deepEqual(events, ["starts", "starts", "starts", "restarted"]);
  assert.equal(supervision.state(), "running");
  assert.equal(supervision.engine().url, "engine 2");
  // Written to stderr, never to the log.
  assert.ok(written.mock.calls.some(({ arguments: [text] }) => text === "what the member typed\n"));
  assert.doesNotMatch(JSON.stringify(said.mock.calls), /typed/);
});

// Nine errors are more than the five starts expected, so the harness never falls back to a
// successful start.
for (const { title, starts, reason, count } of [
  {
    title: "never starts",
    starts: Array(9).fill(new Error("No.")),
    reason: "crashed",
    count: 5,
  },
  {
    title: "reads something foreign",
    starts: [refusal(false)],
    reason: "not_isolated",
    count: 1,
  },
]) {
  test(`an engine that ${title} is given up, with the reason`, async (t) => {
    const { first, supervision, events, told } = superviseFakes(t, starts);
    first.exit();
    await told;
    assert.deepEqual(events, [...Array(count).fill("starts"), reason]);
    assert.equal(supervision.state(), "gave-up");
  });
}

// The request closes the engine, and its exit then skips the restart plan and its error message.
// The second request names engine 1 when engine 2 already runs, so it is ignored and the state
// stays "running".
test("a restart that is asked for counts for nothing, and only for the engine it was meant for", async (t) => {
  const { first, supervision, events, told, said } = superviseFakes(t, []);
  supervision.restart(first.engine);
  assert.equal(supervision.state(), "restarting");
  await told;
  supervision.restart(first.engine);
  assert.equal(supervision.state(), "running");
  assert.deepEqual(events, ["starts", "restarted"]);
  assert.equal(said.mock.callCount(), 0);
});

test("a stop ends a start that is under way, and starts nothing more", async (t) => {
  const { first, supervision, events, told } = superviseFakes(t, ["never ready"]);
  first.exit();
  await told;
  // Resolves only after the aborted start has been rejected and the loop has returned, so a
  // further start would already be in the list.
  await supervision.end();
  assert.deepEqual(events, ["starts"]);
});

// Supervision is aborted before the engine is closed. In the other order, the exit caused by
// closing could be taken for a crash and start another engine.
test("an engine that was found with something foreign ends for good", async (t) => {
  const { first, supervision, events } = superviseFakes(t, []);
  await supervision.refuse();
  assert.equal(first.engine.isAlive(), false);
  assert.equal(supervision.state(), "gave-up");
  assert.deepEqual(events, ["not_isolated"]);
});
