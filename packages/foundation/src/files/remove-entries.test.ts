import assert from "node:assert/strict";
import { test } from "node:test";
import { removeRetrying } from "./remove-entries.ts";

for (const { code, refusals, tries, isGone } of [
  { code: "EBUSY", refusals: 3, tries: 4, isGone: true },
  { code: "ENOTEMPTY", refusals: Number.POSITIVE_INFINITY, tries: 6, isGone: false },
  { code: "EIO", refusals: 1, tries: 1, isGone: false },
]) {
  test(`a removal refused with ${code} is tried ${tries} times`, async () => {
    let tried = 0;
    const remove = async () => {
      tried += 1;
      if (tried <= refusals) throw Object.assign(new Error(code), { code });
    };
    const removal = removeRetrying("held", { remove, sleep: async () => {} });
    await (isGone ? removal : assert.rejects(removal, { code }));
    assert.equal(tried, tries);
  });
}
