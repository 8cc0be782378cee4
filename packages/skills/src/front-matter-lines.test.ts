/*
 * Checks the line-based front matter reader on short texts, from finding the block and its keys to
 * the clamped text of a card.
 */
import assert from "node:assert/strict";
import test from "node:test";
import {
  clampDescription,
  frontmatterBlock,
  frontmatterKeys,
  frontmatterValue,
  skillDescription,
  skillTrigger,
} from "./front-matter-lines.ts";

/**
 * No text follows the closing dashes, so a card built from this alone has no instructions to fall
 * back on.
 */
const skill = (...lines: string[]) => `---\n${lines.join("\n")}\n---\n`;

test("a value is read as skills write it", () => {
  for (const { lines, value } of [
    { lines: ["Description: Makes it # so"], value: "Makes it # so" },
    { lines: ['description: "It\'s: here"'], value: "It's: here" },
    { lines: ["description: 'it''s'"], value: "it''s" },
    { lines: ["description: >-", "  two", "  lines", "", "other: x"], value: "two lines" },
    { lines: ["description: |", "  two", "  lines"], value: "two\nlines" },
    {
      lines: ["description:", "  Use it: when", "  asked", "name: a"],
      value: "Use it: when asked",
    },
    { lines: ["description: 'two", "  lines'"], value: "two lines" },
    { lines: ["meta:", "  description: nested"], value: null },
    { lines: ["description:", "description: late"], value: null },
  ]) {
    assert.equal(frontmatterValue(skill(...lines), ["description"]), value, lines.join("|"));
  }
  // The line written first in the block wins, although `trigger` is the first key asked for.
  assert.equal(skillTrigger(skill("when: first", "trigger: second")), "first");
});

test("a block begins on the first line and ends at a line of three dashes alone", () => {
  // `----` and `---x` stay in the block, because only blanks may follow the three closing dashes.
  assert.equal(frontmatterBlock("\uFEFF---  \r\na: 1\n----\n---x\n--- \nHi"), "a: 1\n----\n---x");
  for (const text of ["---js\na: 1\n---\n", "Hi\n---\na: 1\n---\n", "---\n---\n", "", null]) {
    assert.equal(frontmatterBlock(text), null, String(text));
  }
  assert.deepEqual(frontmatterKeys(skill("name: a", "  b: 1", "# c: 2")), ["name", "# c"]);
});

test("a card shows the description, else the first words of the instructions", () => {
  assert.equal(skillDescription(`${skill("name: a")}\n# Title\n\nRun \`it\` now\n`), "Run it now");
  assert.equal(skillDescription(skill("name: a")), null);
  // Of these 200 characters the first 180 are looked at; their last space is at 150, beyond 0.6 ×
  // 180 = 108, so the cut falls there.
  const words = `${"a".repeat(150)} ${"b".repeat(49)}`;
  assert.equal(clampDescription(words), `${"a".repeat(150)}…`);
  // Here the space is at 50, short of 108, so the word is cut at 180 and the ellipsis makes 181.
  assert.equal(clampDescription(`${"a".repeat(50)} ${"b".repeat(149)}`).length, 181);
});
