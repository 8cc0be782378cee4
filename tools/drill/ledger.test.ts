import assert from "node:assert/strict";
import { test } from "node:test";
import { createLedger } from "./ledger.ts";

const answered = async () => {};
const cutOff = () => Promise.reject(new Error("cut off"));

for (const { title, writes, kept, amiss } of [
  { title: "an answered write is kept", writes: [["a", answered]], kept: "a", amiss: [] },
  {
    title: "an answered write is lost",
    writes: [["a", answered]],
    kept: undefined,
    amiss: ["key is gone in place of a"],
  },
  {
    title: "an older value is back",
    writes: [
      ["a", answered],
      ["b", answered],
    ],
    kept: "a",
    amiss: ["key is a in place of b"],
  },
  {
    title: "a removed thing is back",
    writes: [
      ["a", answered],
      [undefined, answered],
    ],
    kept: "a",
    amiss: ["key is a in place of nothing"],
  },
  {
    title: "a write without an answer was done",
    writes: [
      ["a", answered],
      ["b", cutOff],
    ],
    kept: "b",
    amiss: [],
  },
  {
    title: "a write without an answer took both values away",
    writes: [
      ["a", answered],
      ["b", cutOff],
    ],
    kept: undefined,
    amiss: ["key is gone in place of a or b"],
  },
] as const) {
  test(`${title}: ${amiss.length > 0 ? "told" : "all is well"}`, async () => {
    const ledger = createLedger();
    for (const [value, write] of writes) {
      await ledger.write("key", [value], write).catch(() => {});
    }
    assert.deepEqual(ledger.compare(new Map(kept ? [["key", kept]] : [])), amiss);
  });
}
