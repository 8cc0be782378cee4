import assert from "node:assert/strict";
import { test } from "node:test";
import { shownName, shownText } from "./shown-text.ts";

for (const { text, shown } of [
  { text: "invoice\u202efdp.sh", shown: "invoice\\u{202e}fdp.sh" },
  { text: "a\u200bb\0\u{e0041}", shown: "a\\u{200b}b\\u{0}\\u{e0041}" },
  { text: "ls\n\techo", shown: "ls\n\techo" },
  { text: `ls${"\n \n".repeat(30)}rm -rf ~`, shown: "ls\n[59 blank lines]\nrm -rf ~" },
  { text: `ls${" ".repeat(300)}; rm -rf ~`, shown: "ls [300 blanks] ; rm -rf ~" },
  { text: "Grüße 👩‍🌾 می‌خواهم", shown: "Grüße 👩‍🌾 می‌خواهم" },
]) {
  test(`${JSON.stringify(text).slice(0, 40)} is shown as what it is`, () => {
    assert.equal(shownText(text), shown);
  });
}

test("a name stays on its line", () => {
  assert.equal(shownName("a\nb.txt"), "a\\nb.txt");
});
