/*
 * Checks the workbook reader from the outside: workbooks are put together from short pieces of
 * XML, passed to `extractWorkbook`, and the sheets it returns are compared with literal values.
 * Number formats, shared formulas, cell order and hidden parts are thus tested through the whole
 * path from package to sheet, not module by module. Small helpers write a cell, link sheets to
 * parts and flatten the first sheet's cells to strings. The two tables of cases register one test
 * per row.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { makeWorkbook } from "../testing/documents.ts";
import { extractWorkbook } from "./workbook.ts";

const cell = (reference: string, value: string | number, attributes = "") =>
  `<c r="${reference}" ${attributes}><v>${value}</v></c>`;

/**
 * Takes the first sheet alone. Rows and columns count from 1, so "2:1" is A2.
 */
const placesOf = (workbook: Buffer) =>
  extractWorkbook(workbook)[0]!.cells.map(({ row, column, text }) => `${row}:${column} ${text}`);

/** A number names a built-in format, a text is a custom one. */
function shown(value: number | string, format: number | string, date1904 = "0") {
  const id = typeof format === "number" ? format : 164;
  // The cell's `s="1"` picks the second `xf` of `cellXfs`. The `xf` in `cellStyleXfs` is there to
  // be passed over: if it were counted, index 1 would fall on the entry without a format.
  const workbook = makeWorkbook([cell("A1", value, 's="1"')], {
    "xl/workbook.xml": `<workbookPr date1904="${date1904}"/><sheet/>`,
    "xl/styles.xml": `<numFmt numFmtId="164" formatCode='${format}'/><cellStyleXfs><xf/></cellStyleXfs><cellXfs><xf/><xf numFmtId="${id}"/></cellXfs>`,
  });
  return extractWorkbook(workbook)[0]!.cells[0]!.text;
}

// The edges matter most here. 0.99999999 of a day rounds to 86400 seconds, so the time wraps to
// midnight. 0.2506 is 21652 seconds, or 6 hours and 0.87 minutes, and is cut to "06:00". 2958466
// falls on the first day of the year 10000, so the raw number stays. The long id is given as text
// because a JavaScript number would print it with a 0 for its last digit.
for (const [value, format, text] of [
  [45000, 14, "2023-03-15"],
  [45000.5, 57, "2023-03-15 12:00:00"],
  [45000, "[$-409]mmmm d, yyyy", "2023-03-15"],
  [0.75, 14, "18:00:00"],
  [1.025, "mm:ss", "00:36:00"],
  [0.99999999, 21, "00:00:00"],
  [1.5, 46, "36:00:00"],
  [1.5, "[h]", "36"],
  [0.2506, "[hh]:mm", "06:00"],
  [-0.5, "[h]:mm", "-12:00"],
  [0.025, "[mm]:ss", "0:36:00"],
  [-1, 14, "-1"],
  [2958465, 14, "9999-12-31"],
  [2958466, 14, "2958466"],
  [3, "[Red]0.00", "3"],
  ["19.989999999999998", 0, "19.99"],
  ["120210000123456784", 0, "120210000123456784"],
  [3, '0" days"\\h', "3"],
] as const) {
  test(`${value} in the format ${format} shows ${text}`, () => {
    assert.equal(shown(value, format), text);
  });
}

test("a formula that was filled down names its cells, without one that was typed over", () => {
  const shared = (row: number, text = "") =>
    `<c r="C${row}"><f t="shared" si="0">${text}</f><v>${row}</v></c>`;
  // Only C2 carries the formula's text; the others point to it by `si`. C4 has no `f` element,
  // which splits the range in two. The value is that of C2.
  const rows = [shared(2, "A2*B2"), shared(3), cell("C4", 9), shared(5), shared(6)];
  assert.deepEqual(extractWorkbook(makeWorkbook([rows.join("")]))[0]!.formulas, [
    { cell: "C2:C3 C5:C6", formula: "A2*B2", value: "2" },
  ]);
});

test("a formula that no program has calculated yet stands in its cell", () => {
  const formula = (reference: string, value: string, type = "") =>
    `<c r="${reference}"${type}><f>SUM(B1:B9)</f>${value}</c>`;
  // A1 has no saved value, so its formula stands in for it. A2's 0 counts as a result unless the
  // workbook calculates on load. A4 is a formula whose result is an empty text, so it counts as
  // calculated and leaves no cell in either list.
  const sheet = [
    formula("A1", "<v/>"),
    formula("A2", "<v>0</v>"),
    formula("A3", "<v>7</v>"),
    formula("A4", "<v></v>", ' t="str"'),
  ].join("");
  const placesWith = (calculation: string) =>
    placesOf(makeWorkbook([sheet], { "xl/workbook.xml": `<sheet/>${calculation}` }));
  assert.deepEqual(placesWith(""), ["1:1 =SUM(B1:B9)", "2:1 0", "3:1 7"]);
  assert.deepEqual(placesWith('<calcPr fullCalcOnLoad="1"/>'), [
    "1:1 =SUM(B1:B9)",
    "2:1 =SUM(B1:B9)",
    "3:1 7",
  ]);
});

test("what Excel adds to numbers and what it hides is told with its place", () => {
  const codes = [
    "[$-409]00000",
    '#,##0.00\\ [$€-407];[Red]-0"€"',
    "#,##0.00_);(#,##0)",
    "General",
    "0.0,,",
  ];
  const formats = codes.map((code, at) => `<numFmt numFmtId="${170 + at}" formatCode='${code}'/>`);
  // The position in this list is what a cell's `s` refers to: 4 is the built-in format 9, and 5 is
  // the code "0.0,,". The struck-through style appended below becomes 6.
  const styles = [170, 171, 172, 173, 9, 174].map((id) => `<xf numFmtId="${id}"/>`).join("");
  // A2 is text, so it doesn't interrupt the range A1:A3 of the first format. B2 is a number in
  // another format, so B1 and B3 stay apart.
  const rows = [
    cell("A1", 1067, 's="0"') + cell("B1", 5, 's="1"') + cell("C1", 0.19, 's="4"'),
    cell("A2", "gone", 's="6" t="str"') + cell("B2", 6, 's="2"') + cell("D2", 2e6, 's="5"'),
    cell("A3", 4109, 's="0"') + cell("B3", 7, 's="1"') + cell("C3", 8, 's="3"'),
  ];
  const hidden = ["", ' hidden="1"', ' hidden="true"'];
  const sheet = `<col min="2" max="3" hidden="1"/>${rows.map((row, at) => `<row r="${at + 1}"${hidden[at]}>${row}</row>`).join("")}`;
  // The `numFmt` inside `dxfs` reuses id 170 and must not replace the first code. The first font's
  // `strike` is switched off by `val="0"`, so only the cell with the second font is struck
  // through.
  const [found] = extractWorkbook(
    makeWorkbook([sheet], {
      "xl/workbook.xml": '<sheet name="Pay" state="veryHidden"/>',
      "xl/styles.xml": `${formats.join("")}<fonts><font><strike val="0"/></font><font><strike/></font></fonts><cellXfs>${styles}<xf fontId="1"/></cellXfs><dxfs><numFmt numFmtId="170" formatCode="yyyy"/></dxfs>`,
    }),
  );
  assert.deepEqual(Object.fromEntries(found!.numberFormats), {
    "00000": "A1:A3",
    '#,##0.00 €;[Red]-0"€"': "B1 B3",
    "0%": "C1",
    "0.0,,": "D2",
  });
  assert.equal(found!.struckThrough, "A2");
  assert.deepEqual(found!.hidden, ["sheet", "rows 2-3", "columns B-C"]);
});

test("the 1904 system is known by either spelling", () => {
  // Serial 1 is the day after the 1904 epoch. Counted from the 1900 epoch it would give
  // 1899-12-31.
  assert.deepEqual([shown(1, 14, "1"), shown(1, 14, "true")], ["1904-01-02", "1904-01-02"]);
});

test("each type of cell shows its text, in grid order, and the later of two writes wins", () => {
  // B2 is written twice and out of order, so the sort has to keep file order among equals for the
  // later write to win. AA1 must follow D1 by column number, not by letters. C1 points past the
  // end of the shared strings and shows nothing.
  const sheet = [
    cell("B2", "early"),
    cell("AA1", 0, 't="s"'),
    '<c r="A1" s="3"/>',
    cell("B1", 0, 't="b"'),
    cell("D1", 1, 't="s"'),
    cell("C1", 7, 't="s"'),
    '<c r="A2" t="inlineStr"><is><t>in</t><t>line</t></is></c>',
    cell("B2", "#DIV/0!", 't="e"'),
    cell("A3", "two\nlines", 't="str"'),
  ].join("");
  // The NUL code vanishes, and the coded carriage return with the line feed after it collapses to
  // one space. Without its superscript, 10⁶ would read as 106.
  const strings =
    '<si><r><t>R&amp;D_x0000__x000D_&#10;</t></r><r><t>team 10</t></r><r><rPr><vertAlign val="superscript"/></rPr><t>6</t></r><rPh><t>said</t></rPh></si><si><r><t>now </t></r><r><rPr><strike/></rPr><t>not 9</t></r></si>';
  assert.deepEqual(placesOf(makeWorkbook([sheet], { "xl/sharedStrings.xml": strings })), [
    "1:2 FALSE",
    "1:4 now ~~not 9~~",
    "1:27 R&D team 10⁶",
    "2:1 inline",
    "2:2 #DIV/0!",
    "3:1 two\nlines",
  ]);
});

test("cells and rows without a reference follow the one before them", () => {
  // The second row is empty but still counts. After Z7 the next cell is AA7, and the row after 7
  // is 8, where columns start again at A.
  const sheet = `<row><c/><c><v>b</v></c></row><row/><row r="7">${cell("Z7", "z")}<c><f>1+1</f><v>2</v></c></row><row><c><v>a</v></c></row>`;
  const workbook = makeWorkbook([sheet]);
  assert.deepEqual(placesOf(workbook), ["1:2 b", "7:26 z", "7:27 2", "8:1 a"]);
  assert.deepEqual(extractWorkbook(workbook)[0]!.formulas, [
    { cell: "AA7", formula: "1+1", value: "2" },
  ]);
});

const linkedTo = (...targets: string[]) => ({
  "xl/workbook.xml": targets.map((_, at) => `<sheet name="S${at}" r:id="r${at}"/>`).join(""),
  "xl/_rels/workbook.xml.rels": targets
    .map((target, at) => `<Relationship Id="r${at}" Target="${target}"/>`)
    .join(""),
});

test("a chart, an old dialog and a macro sheet are sheets without cells", () => {
  // The `f` element has no text, so the sheet reports formulas while its list of them stays empty.
  const sheet = '<c r="B3"><f t="shared" si="0"/><v>1</v></c><mergeCell ref="B3:C4"/>';
  const parts = linkedTo(
    "chartsheets/sheet1.xml",
    "worksheets/sheet1.xml",
    "dialogsheets/sheet1.xml",
    "macrosheets/sheet1.xml",
  );
  assert.deepEqual(
    extractWorkbook(makeWorkbook([sheet], parts)).map(
      ({ name, rows, columns, hasFormulas, formulas, mergedRanges }) =>
        [name, rows, columns, hasFormulas, formulas, mergedRanges] as const,
    ),
    [
      ["S0", 0, 0, false, [], []],
      ["S1", 3, 2, true, [], ["B3:C4"]],
      ["S2", 0, 0, false, [], []],
      ["S3", 0, 0, false, [], []],
    ],
  );
});

test("a workbook is read that still names a sheet of macros from Excel 95", () => {
  const names = { "xl/workbook.xml": '<sheet name="Module1" r:id=""/><sheet r:id="r0"/>' };
  // `names` comes last to replace the workbook part from `linkedTo` while keeping its
  // relationships. Through them `r0` leads to sheet1.xml; by position the second sheet would be
  // looked for in sheet2.xml.
  const parts = { ...linkedTo("worksheets/sheet1.xml"), ...names };
  const rows = extractWorkbook(makeWorkbook([cell("A3", 1)], parts)).map((sheet) => sheet.rows);
  assert.deepEqual(rows, [0, 3]);
});

// The limits are passed by one: row 1048577, column XFE, 101 sheets. An empty cell is refused too,
// since its place is checked before its text. In the last case neither sheet has more than 10
// cells, but the budget is shared: 6 leave 4 for the second sheet's 5.
for (const [workbook, message] of [
  [makeWorkbook([]), /workbook.xml was not found/],
  [makeWorkbook([], { "xl/workbook.xml": "<sheets/>" }), /contained no sheets/],
  [makeWorkbook(Array(101).fill("<a/>")), /more than 100 sheets/],
  [makeWorkbook(["<a/>"], linkedTo("worksheets/sheet1.xml", "worksheets/sheet1.xml")), /than one/],
  [makeWorkbook(["<a/>"], linkedTo("workbook.xml")), /Worksheet S0 was not found/],
  [makeWorkbook([cell("A1048577", 1)]), /outside the largest sheet/],
  [makeWorkbook(['<c r="XFE1"/>']), /largest sheet Excel has/],
  [makeWorkbook(["<c/>".repeat(6), "<c/>".repeat(5)]), /too many cells/],
] as const) {
  test(`a workbook is refused: ${message.source}`, () => {
    assert.throws(() => extractWorkbook(workbook, 10), message);
  });
}

test("a sheet's name is cut, so that a file cannot flood the model's line through it", () => {
  const workbook = { "xl/workbook.xml": `<sheet name="${"n".repeat(100_000)}"/>` };
  const [sheet] = extractWorkbook(makeWorkbook(['<c r="A1"><v>1</v></c>'], workbook));
  // The 200 repeats a constant that workbook.ts doesn't export, so both have to change together.
  assert.equal(sheet?.name, "n".repeat(200));
});
