import assert from "node:assert/strict";
import { after, test } from "node:test";
import { setTimeout as delay } from "node:timers/promises";
import { createCompileHost } from "./compile-host.ts";
import { preparePage } from "./prepare-page.ts";

// The host keeps no process alive.
const keepAlive = setInterval(() => {}, 60_000);
after(() => clearInterval(keepAlive));

/** Runs each page's code, and replies with its value. */
const workerFile = new URL(
  `data:text/javascript,${encodeURIComponent(`
    import { parentPort, threadId } from "node:worker_threads";
    let compiles = 0;
    parentPort.on("message", async ({ code, title }) => parentPort.postMessage(await eval(code)));`)}`,
);
const page = (code: string) => ({ kind: "html" as const, code });
const COUNT = page("({ html: String(++compiles) })");

test("compiles run one after another on one worker, which ends when it is idle", async () => {
  const { compilePageOffThread: compile } = createCompileHost({ workerFile });
  const slow = page(`new Promise((done) => setTimeout(done, 20)).then(() => ${COUNT.code})`);
  const results = await Promise.all([compile(slow, undefined, 1), compile(COUNT, undefined, 1)]);
  assert.deepEqual(results, [{ html: "1" }, { html: "2" }]);
  await delay(1); // Timers of one length fire in order, so the idle timer has by now.
  assert.deepEqual(await compile(COUNT), { html: "1" });
});

for (const [what, code, why, limitMs] of [
  ["hangs", "for (;;);", "it took too long", 50],
  ["throws", "throw new Error('broken')", "the compiler stopped"],
  ["exits", "process.exit()", "the compiler stopped"],
  ["fills its heap", "for (const all = []; ; ) all.push({ all })", "the compiler stopped"],
] as const) {
  test(`a worker that ${what} fails its compile, and the next gets a new worker`, async (t) => {
    t.mock.method(console, "error", () => {});
    const { compilePageOffThread: compile } = createCompileHost({ workerFile, heapMb: 32 });
    const results = await Promise.all([
      compile(COUNT),
      compile(page(code), limitMs),
      compile(COUNT),
    ]);
    assert.deepEqual(results.slice(1), [
      { error: `The page could not be compiled: ${why}.` },
      { html: "1" },
    ]);
  });
}

test("preparing stops at the first file that fails, and never compiles a stylesheet", async () => {
  const host = createCompileHost({ workerFile });
  const files = [
    { kind: "css", text: COUNT.code },
    { kind: "jsx", text: "({ error: title })", title: "Wrong." },
    { kind: "html", text: COUNT.code },
  ] as const;
  assert.deepEqual(await preparePage(files, host), { error: "Wrong.", at: 1 });
  assert.deepEqual(await host.compilePageOffThread(COUNT), { html: "1" });
});
