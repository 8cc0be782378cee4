/*
 * Runs formulaText over small Office Math fragments and compares each whole result with one line
 * of text. Three helpers build the markup that recurs, and a table pairs each fragment with its
 * expected text, one test per pair. The last pair stops inside a fraction, so its numerator is
 * written only when the reader closes what is still open.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { formulaText } from "./formulas.ts";

/**
 * The `m:sty` value is stored on the run, where no case reads it, so properties leave no trace in
 * the text.
 */
const t = (text: string) => `<m:r><m:rPr><m:sty m:val="p"/></m:rPr><m:t>${text}</m:t></m:r>`;
const e = (...inner: string[]) => `<m:e>${inner.join("")}</m:e>`;
const power = (base: string, raised: string) =>
  `<m:sSup>${e(t(base))}<m:sup>${t(raised)}</m:sup></m:sSup>`;

// Signs sit in a property element but belong to its parent: `noBar` is stored on `m:f`, where the
// numerator finds it and ends in "; " instead of "/".
for (const [formula, text] of [
  // Word keeps brackets as properties, and leaves the usual ones out.
  [`<m:d><m:dPr><m:ctrlPr/></m:dPr>${e(t("1−p"))}</m:d>${t("n")}`, "(1−p)n"],
  [`${t("P")}<m:d>${e(t("A"))}${e(t("B"))}</m:d>`, "P(A|B)"],
  [
    `<m:d><m:dPr><m:begChr m:val="{"/><m:endChr m:val=""/></m:dPr>${e(`<m:eqArr>${e(t("1, x&gt;0"))}${e(t("0"))}</m:eqArr>`)}</m:d>`,
    "{1, x>0; 0",
  ],
  [`<m:rad><m:deg/>${e(power("t", "2"), t("+1"))}</m:rad>`, "√(t^(2)+1)"],
  [`<m:rad><m:deg>${t("3")}</m:deg>${e(t("8"))}</m:rad>`, "√[3](8)"],
  [
    `<m:nary><m:naryPr><m:chr m:val="∑"/></m:naryPr><m:sub>${t("i=1")}</m:sub><m:sup/>${e(t("x"))}</m:nary>`,
    "∑_(i=1)(x)",
  ],
  [
    `<m:d>${e(`<m:f><m:fPr><m:type m:val="noBar"/></m:fPr><m:num>${t("n")}</m:num><m:den>${t("k")}</m:den></m:f>`)}</m:d>`,
    "((n); (k))",
  ],
  [
    `${t("A")}<m:groupChr><m:groupChrPr><m:chr m:val="→"/></m:groupChrPr>${e(t("Δ"))}</m:groupChr>${t("B")}`,
    "AΔ→B",
  ],
  [`<m:nary><m:sub/><m:sup/>${e(t("f"))}</m:nary>${t("dx")}`, "∫(f)dx"],
  [`<m:acc><m:accPr><m:chr m:val="\u0305"/></m:accPr>${e(t("x"))}</m:acc>${t("=3")}`, "x\u0305=3"],
  [`<m:acc>${e(t("𝑥"))}</m:acc><m:acc>${e(t("AB"))}</m:acc>`, "𝑥\u0302(AB)\u0302"],
  [
    `<m:m><m:mr>${e(t("1"))}${e(t("2"))}</m:mr><m:mr>${e(t("3"))}${e(t("4"))}</m:mr></m:m>`,
    "1, 2; 3, 4",
  ],
  [`<w:del>${t("7")}</w:del>${t("8")}<m:f><m:num>${t("1")}`, "8(1)/"],
] as const) {
  test(`a formula is read as ${text}`, () => assert.equal(formulaText(formula), text));
}
