/*
 * Checks that hidden characters and long blank stretches become visible in shown text, while
 * ordinary writing stays as it is.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { shownName, shownText } from "./shown-text.ts";

// Sixty line breaks in a row enclose 59 blank lines, hence that count. Joiners and variation
// selectors survive inside emoji and Persian words, but the selector after a plain "b" is spelled
// out.
for (const { text, shown } of [
  { text: "invoice\u202efdp.sh", shown: "invoice\\u{202e}fdp.sh" },
  { text: "a\u200bb\0\u{e0041}", shown: "a\\u{200b}b\\u{0}\\u{e0041}" },
  { text: "ls\n\techo", shown: "ls\n\techo" },
  { text: `ls${"\n \n".repeat(30)}rm -rf ~`, shown: "ls\n[59 blank lines]\nrm -rf ~" },
  { text: `ls${"\n\u2800\u200b".repeat(60)}\nrm -rf ~`, shown: "ls\n[60 blank lines]\nrm -rf ~" },
  { text: "a\u2800b\ufe0f", shown: "a\\u{2800}b\\u{fe0f}" },
  { text: `ls${" ".repeat(300)}; rm -rf ~`, shown: "ls [300 blanks] ; rm -rf ~" },
  { text: "Grüße 👩‍🌾 ❤️ 1️⃣ می‌خواهم", shown: "Grüße 👩‍🌾 ❤️ 1️⃣ می‌خواهم" },
]) {
  test(`${JSON.stringify(text).slice(0, 40)} is shown as what it is`, () => {
    assert.equal(shownText(text), shown);
  });
}

test("a name stays on its line", () => {
  assert.equal(shownName("a\nb.txt"), "a\\nb.txt");
});
