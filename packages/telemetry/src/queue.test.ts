/*
 * Checks the bounded queue's limit, batching, time limit and drop counts against an exporter that
 * the test answers by hand. The fixture mocks the interval and timeout timers, so one tick moves
 * both the periodic flush and the time limit of a send. Sends are listed in the order they start,
 * and each stays open until it is answered or runs out of time. The expected numbers follow from
 * DEFAULT_LIMITS: 1000 records held, 512 to a batch, a flush every 1000 ms and 3000 ms for a send.
 */
import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { createBoundedQueue, DEFAULT_LIMITS } from "./queue.ts";

/** A queue whose sends end when the test says so. */
function createFixture(t: TestContext, weigh?: (item: number) => number) {
  // Has to come before the queue is created, since that starts its interval. setImmediate stays
  // real because `settled` relies on it.
  t.mock.timers.enable({ apis: ["setInterval", "setTimeout"] });
  const sends: { batch: number[]; answer(isTaken: boolean): void }[] = [];
  const drops: number[] = [];
  const queue = createBoundedQueue<number>({
    limits: DEFAULT_LIMITS,
    weigh,
    countDropped: (records) => drops.push(records),
    exporter: {
      export: (batch) => new Promise((answer) => sends.push({ batch, answer })),
    },
  });
  return {
    queue,
    sends,
    dropped: () => drops.reduce((sum, records) => sum + records, 0),
    // A tick fires timers synchronously, but the promises they set going need a turn of the event
    // loop before their effects show.
    async pass(ms: number) {
      t.mock.timers.tick(ms);
      await settled();
    },
  };
}

const settled = () => new Promise((resolve) => setImmediate(resolve));
const fill = (queue: { push(item: number): void }, count: number) => {
  for (let item = 0; item < count; item++) queue.push(item);
};

test("a full queue drops its oldest, sends one batch at a time and leaves the rest to the timer", async (t) => {
  const { queue, sends, dropped, pass } = createFixture(t);
  // Items 0 to 99 are pushed out, so the first batch starts at 100 and leaves 1000 - 512 = 488.
  fill(queue, 1100);
  assert.equal(dropped(), 100);
  await pass(1000);
  assert.deepEqual([sends.length, sends[0]?.batch.length, sends[0]?.batch[0]], [1, 512, 100]);
  await pass(1000);
  assert.equal(sends.length, 1, "no second send while the first is on its way");
  sends[0]?.answer(true);
  await settled();
  assert.equal(sends.length, 1, "488 are too few for a send of their own");
  await pass(1000);
  assert.equal(sends[1]?.batch.length, 488);
});

test("more than a batch left over goes out at once", async (t) => {
  const { queue, sends, pass } = createFixture(t);
  fill(queue, 600);
  await pass(1000);
  // The 88 left over and these 600 make 688, at least a full batch, so the end of the first send
  // starts the second without a tick.
  fill(queue, 600);
  sends[0]?.answer(true);
  await settled();
  assert.equal(sends[1]?.batch.length, 512);
});

test("a refused batch and one that takes too long count as dropped, once", async (t) => {
  const { queue, sends, dropped, pass } = createFixture(t);
  fill(queue, 3);
  await pass(1000);
  sends[0]?.answer(false);
  await settled();
  assert.equal(dropped(), 3);
  fill(queue, 2);
  await pass(1000);
  // Reaches the 3000 ms limit of the second send, whose 2 records join the 3 refused ones.
  await pass(3000);
  assert.equal(dropped(), 5);
  // The time limit has already settled the race, so a late answer changes nothing.
  sends[1]?.answer(true);
  await settled();
  assert.equal(dropped(), 5);
});

test("an item heavier than the queue stays until the next one pushes it out", (t) => {
  const { queue, dropped } = createFixture(t, (records) => records);
  // Weighs 5000 against a limit of 1000, yet stays because it is the only item.
  queue.push(5000);
  assert.equal(dropped(), 0);
  queue.push(1);
  assert.equal(dropped(), 5000);
});

test("a flush waits for all that is queued, and cleared records are neither sent nor counted", async (t) => {
  const { queue, sends, dropped } = createFixture(t);
  fill(queue, 10);
  queue.clear();
  await queue.forceFlush();
  assert.deepEqual([sends.length, dropped()], [0, 0]);
  // One more than a batch, so the flush needs two sends and must not settle after the first.
  fill(queue, 513);
  let isFlushed = false;
  const flushed = queue.forceFlush().then(() => (isFlushed = true));
  await settled();
  sends[0]?.answer(true);
  await settled();
  assert.deepEqual([isFlushed, sends[1]?.batch.length], [false, 1]);
  sends[1]?.answer(true);
  await flushed;
});
