/*
 * Drives the compile host with a tiny worker that evaluates each job's bytes, so a job can count,
 * wait, hang or crash on demand. The count lives in the worker's own module: a reply of 1 means a
 * fresh worker, 2 a reused one. The last two tests call preparePage on this thread, with a stub in
 * place of the compiler.
 */
import assert from "node:assert/strict";
import { after, test } from "node:test";
import { setTimeout as delay } from "node:timers/promises";
import { createCompileHost } from "./compile-host.ts";
import { preparePage } from "./prepare-page.ts";

// The host keeps no process alive.
const keepAlive = setInterval(() => {}, 60_000);
// A pending promise alone doesn't hold Node open, so the interval must last until the tests end,
// and then be cleared to let the process exit.
after(() => clearInterval(keepAlive));

/** Runs each job's page as code, and replies with its value after a sign of progress. */
const workerFile = new URL(
  `data:text/javascript,${encodeURIComponent(`
    import { parentPort, threadId } from "node:worker_threads";
    let jobs = 0;
    parentPort.on("message", async ({ files: [{ bytes }] }) => {
      parentPort.postMessage(null);
      parentPort.postMessage(await eval(new TextDecoder().decode(bytes)));
    });`)}`,
);
const page = (code: string) => ({ files: [{ kind: "html" as const, bytes: Buffer.from(code) }] });
/**
 * The outer parentheses make eval read an object and not a block.
 */
const COUNTED = "({ refusal: String(++jobs) })";
const COUNT = page(COUNTED);

test("jobs run one after another on one worker, which ends when it is idle", async () => {
  const { preparePageOffThread: prepare } = createCompileHost({ workerFile });
  const slow = page(`new Promise((done) => setTimeout(done, 20)).then(() => ${COUNTED})`);
  // The second job is queued during the first one's 20 ms, and clears the 1 ms idle timer as it
  // starts, so one worker counts both.
  const results = await Promise.all([prepare(slow, undefined, 1), prepare(COUNT, undefined, 1)]);
  assert.deepEqual(results, [{ refusal: "1" }, { refusal: "2" }]);
  await delay(1); // Timers of one length fire in order, so the idle timer has by now.
  assert.deepEqual(await prepare(COUNT), { refusal: "1" });
});

// A blocked worker can't answer, so only the host's timer ends the first case. The others leave
// the limit at its default and end through the worker's error or exit event.
for (const [what, code, why, limitMs] of [
  ["hangs", "for (;;);", "it took too long", 50],
  ["throws", "throw new Error('broken')", "the compiler stopped"],
  ["exits", "process.exit()", "the compiler stopped"],
  ["fills its heap", "for (const all = []; ; ) all.push({ all })", "the compiler stopped"],
] as const) {
  test(`a worker that ${what} fails its job, and the next gets a new worker`, async (t) => {
    t.mock.method(console, "error", () => {});
    const { preparePageOffThread: prepare } = createCompileHost({ workerFile, heapMb: 32 });
    const results = await Promise.all([
      prepare(COUNT),
      prepare(page(code), limitMs),
      prepare(COUNT),
    ]);
    // The first job has already counted to 1 on the old worker, which would reply 2 here.
    assert.deepEqual(results.slice(1), [
      { error: `The page could not be compiled: ${why}.` },
      { refusal: "1" },
    ]);
  });
}

test("a component with data and a syntax error gets the compiler's reason", async () => {
  const bytes = Buffer.from("brivane.data.list('a'); export default () => <label htmlFor='a'>");
  const compilePage = async () => ({ error: "Line 1." });
  const job = { files: [{ kind: "jsx" as const, bytes }], publishedAs: "page" as const };
  assert.deepEqual(await preparePage(job, { compilePage }), { error: "Line 1.", at: 0 });
});

test("preparing stops at the first file that fails, and compiles only pages", async () => {
  const files = (["css", "js", "html", "jsx", "html"] as const).map((kind) => ({
    kind,
    bytes: Buffer.from(kind),
  }));
  const asked: string[] = [];
  async function compilePage({ code }: { code: string }) {
    asked.push(code);
    return code === "html" ? { html: code } : { error: "Wrong." };
  }
  // The index counts the css and js files too, though neither reaches the compiler.
  assert.deepEqual(await preparePage({ files }, { compilePage }), { error: "Wrong.", at: 3 });
  assert.deepEqual(asked, ["html", "jsx"]);
});
