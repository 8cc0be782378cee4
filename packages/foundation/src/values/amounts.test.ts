/*
 * Checks the wording of sizes, above all at the borders between units.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { MIB, readableSize } from "./amounts.ts";

test("a size's unit is chosen after rounding", () => {
  // MIB - 1 is about 1023.999 KiB, which rounds to 1024.0 and so becomes MiB.
  for (const [bytes, words] of [
    [0, "0 bytes"],
    [1, "1 byte"],
    [1024, "1.0 KiB"],
    [1280, "1.3 KiB"],
    [MIB - 1, "1.0 MiB"],
    [2048 * 1024 * MIB, "2048.0 GiB"],
  ] as const) {
    assert.equal(readableSize(bytes), words);
  }
});
