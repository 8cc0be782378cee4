/*
 * Counts how many chats get parsed, to show which parts of a list are recognised from the time
 * before. Each test starts with a check that has already passed `listed`.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { createListCheck } from "./list-check.ts";

/**
 * Each chat takes about 109 bytes, so the list of some 326 kB is cut into about ten pieces of 32
 * KiB.
 */
const chats = Array.from({ length: 3000 }, (_, at) => ({ id: `ses_${at}`, title: "é".repeat(40) }));
const listed = JSON.stringify(chats);

/** A check that has passed `listed`. The returned function says how many chats it had to parse. */
function createCountingCheck() {
  let count = 0;
  const checkList = createListCheck((json) => {
    for (const { title } of JSON.parse(json)) {
      assert.equal(typeof title, "string");
      count++;
    }
  });
  const check = (list: string) => {
    count = 0;
    checkList(Buffer.from(list));
    return count;
  };
  assert.equal(check(listed), chats.length);
  return check;
}

test("only the part of a list that changed is parsed again", () => {
  const check = createCountingCheck();
  assert.equal(check(listed), 0);
  // Two pieces are new: the renamed chat alone, and the one that lost "ses_1500", together about
  // 300 chats of 3000.
  const renamed = [{ id: "ses_1500", title: "New" }, ...chats.toSpliced(1500, 1)];
  assert.ok(check(JSON.stringify(renamed)) < chats.length / 5);
});

// "tit1e" keeps the length and the piece's beginning, so only comparing all its bytes reveals it.
for (const [fault, list] of [
  ["a bad element in a known piece", listed.replace('"ses_1500","title"', '"ses_1500","tit1e"')],
  ["a bad element at the end", `${listed.slice(0, -1)},{"id":"last"}]`],
  ["a comma at the end", `${listed.slice(0, -1)},]`],
  ["text after the last element", `${listed.slice(0, -1)}x]`],
  ["a missing bracket", `${listed.slice(0, -1)}}`],
] as const) {
  test(`${fault} is refused, also the second time`, () => {
    const check = createCountingCheck();
    assert.throws(() => check(list));
    // A refused list must not be remembered as passed.
    assert.throws(() => check(list));
  });
}

test("a list passes whose elements hold lists of their own, or that ends with a newline", () => {
  const check = createCountingCheck();
  // The inner objects look like list elements, so a cut falls inside the chat and the whole list
  // is parsed instead.
  const files = Array.from({ length: 9000 }, (_, id) => ({ id }));
  const nested = JSON.stringify([{ id: "ses_a", title: "", files }]);
  assert.equal(check(nested), 1);
  assert.equal(check(nested), 0);
  assert.equal(check(`${listed}\n`), chats.length);
});
