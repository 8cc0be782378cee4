/*
 * Checks how a bug report is cut to size: the summary, the detail, the context as a whole, and the
 * helper that cuts out a middle. Lengths are UTF-16 units, in which an emoji counts as two.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { composeBugReport } from "./bug-report.ts";
import { cutMiddle } from "./cut-text.ts";

/**
 * Leaves out the text, which each test supplies itself or through a ready-made report.
 */
const DRAFT = { kind: "bug", appVersion: "1.2.3", os: "Linux 6 (x64)" } as const;
const said = (text: string) => ({ by: "member" as const, text });

// The blank lines and the leading space before the first real line must not reach the summary.
test("a plain text gives its first line as the summary, cut without splitting an emoji", () => {
  // This line is 199 + 2 = 201 units long. A cut at 200 would fall inside the emoji, so the whole
  // emoji goes and 199 letters remain.
  const line = `${"a".repeat(199)}😀`;
  const report = composeBugReport({ ...DRAFT, text: `\n \n ${line}\r\n${"b".repeat(9000)}` });
  assert.deepEqual([report.summary, report.detail.length], ["a".repeat(199), 8000]);
  assert.deepEqual(Object.keys(report.context), ["client", "appVersion", "os"]);
});

// The limit applies to the JSON, where a quote and a newline each take two characters: the 40,000
// units in the middle become 80,000. An escaped pair can't be halved, so the result may end one
// short of 32,000.
test("long diagnostics lose their middle, and the interview stays whole", () => {
  const interview = [said("It broke.")];
  const diagnostics = `first${'"\n'.repeat(20_000)}last`;
  const { context } = composeBugReport({ ...DRAFT, text: "x", interview, diagnostics });
  assert.match(context.diagnostics!, /^first.*\n\[cut to fit\]\n.*last$/s);
  assert.deepEqual(context.interview, interview);
  assert.ok([31_999, 32_000].includes(JSON.stringify(context).length));
});

// The diagnostics shrink to the bare marker first. The interview then loses its end: the last
// entry left is the cut run of b's, and "c" is gone.
test("a long interview is cut after the diagnostics, and the card never", () => {
  const english = { summary: "s", detail: "e".repeat(8000) };
  const { summary, context } = composeBugReport({
    ...DRAFT,
    report: { summary: "Fel", detail: "d", english },
    interview: [said("a".repeat(20_000)), said("b".repeat(20_000)), said("c")],
    diagnostics: "d".repeat(100),
  });
  assert.deepEqual(
    [summary, context.english, context.diagnostics],
    ["Fel", english, "\n[cut to fit]\n"],
  );
  assert.match(context.interview!.at(-1)!.text, /^b+\n\[cut to fit\]$/);
  assert.equal(JSON.stringify(context).length, 32_000);
});

// The marker seen above is 14 units long, so these limits leave 0 to 5 units for text, both even
// and odd, around two-unit emoji.
test("a cut in the middle keeps within its limit and leaves no half emoji", () => {
  for (const limit of [14, 15, 16, 17, 18, 19]) {
    const cut = cutMiddle("😀".repeat(20), limit);
    assert.ok(cut.length <= limit && cut.isWellFormed(), JSON.stringify(cut));
  }
});
