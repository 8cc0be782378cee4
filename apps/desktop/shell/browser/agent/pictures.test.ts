/*
 * Drives `drawFrame` with a stub tab and a mocked `setTimeout`, to show that a frame arriving
 * after the screenshot has begun doesn't end the wait early.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { setImmediate as nextTurn } from "node:timers/promises";
import { createJobQueue } from "@ombrelay/foundation/async/job-queue";
import type { TabChannel } from "./channel.ts";
import { drawFrame } from "./pictures.ts";

test("an input waits for the whole picture that made a slow tab draw", async (t) => {
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const picture = Promise.withResolvers<object>();
  let drawn = () => {};
  const tab = {
    drawings: createJobQueue(),
    on: (_name: string, listener: () => void) => {
      drawn = listener;
      return () => {};
    },
    send: async (method: string) => (method === "Page.captureScreenshot" ? picture.promise : {}),
    post() {},
  };
  let isReady = false;
  const ready = drawFrame(tab as unknown as TabChannel).then(() => (isReady = true));
  // Only `setTimeout` is mocked, so this real turn lets `drawFrame` reach its wait; the tick of
  // 1000 then passes `FRAME_MS`, 150.
  await nextTurn();
  t.mock.timers.tick(1000);
  await nextTurn();
  drawn();
  await nextTurn();
  assert.equal(isReady, false);
  picture.resolve({ data: "" });
  await ready;
});
