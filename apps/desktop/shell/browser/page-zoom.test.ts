/*
 * Checks which key presses count as a zoom step on a Mac and elsewhere, and that a step stops at
 * the limits.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { nextPageZoomLevel, pageZoomStep } from "./page-zoom.ts";

test("the platform's own modifier zooms the page, within limits", () => {
  const plain = { type: "keyDown", key: "=", control: false, meta: false, alt: false };
  for (const [held, mac, step] of [
    [{ control: true }, false, "in"],
    [{ meta: true, key: "_" }, true, "out"],
    [{ control: true }, true, null],
    [{ control: true, alt: true }, false, null],
    [{ control: true, type: "keyUp" }, false, null],
  ] as const) {
    assert.equal(pageZoomStep({ ...plain, ...held }, mac), step);
  }
  // 4.8 + 0.5 would be 5.3 and -4.75 - 0.5 would be -5.25, so both are cut to the limit.
  assert.deepEqual([nextPageZoomLevel(4.8, "in"), nextPageZoomLevel(-4.75, "out")], [5, -5]);
});
