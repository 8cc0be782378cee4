/*
 * Checks the Word, slide and flat-text extractors against small packages built in memory, where
 * makeOfficeFile gets a map from part names to XML. The builders p, row, word, rels and order
 * write just the markup that a case needs, and the extractor's result is compared with literal
 * text. The loop at the top covers page splitting and inline content from a Word body alone; the
 * tests after it add styles, notes, relationships, charts and failing input. Nothing is shared
 * between tests but these builders and constants, so their order doesn't matter.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { makeOfficeFile } from "../testing/documents.ts";
import { extractOfficeText } from "./flat-text.ts";
import { extractSlides } from "./slides.ts";
import { extractWordPages } from "./word.ts";

/**
 * `before` stands ahead of the run, so p("B", BREAK) puts B on the new page. The text goes in
 * unescaped: one case passes "a</w:t><w:br/><w:t>b" to get a line break inside the paragraph.
 */
const p = (text: string, before = "") => `<w:p>${before}<w:r><w:t>${text}</w:t></w:r></w:p>`;
/**
 * Cells are raw XML, so an empty one is passed as "<w:p/>".
 */
const row = (...cells: string[]) =>
  `<w:tr>${cells.map((cell) => `<w:tc>${cell}</w:tc>`).join("")}</w:tr>`;
/**
 * Only this type splits pages in these cases; a break of type "column" is expected to be read as a
 * plain line break.
 */
const BREAK = '<w:br w:type="page"/>';
const word = (body: string, parts = {}) => makeOfficeFile({ "word/document.xml": body, ...parts });
/**
 * Texts of an exact length, for the cases that reach a limit.
 */
const long = (length: number) => "x".repeat(length);

// `estimated` is false where marks in the file alone divide the pages. A single page stays
// estimated even if it starts with a break. So does the last case: its one break would leave
// 14,001 characters before it, so the two paragraphs of 7,000 must be parted too. With no marks,
// two paragraphs of 2,000 fill a page and "end" opens the next.
for (const { what, body, pages, estimated } of [
  {
    what: "a rendered mark after an explicit break makes no empty page",
    body: p("A") + p("B", `${BREAK}<w:lastRenderedPageBreak/>`) + BREAK,
    pages: ["A", "B"],
    estimated: false,
  },
  {
    what: "a break before a paragraph counts unless it is switched off",
    body: p("A") + p("B", '<w:pageBreakBefore w:val="false"/>') + p("C", "<w:pageBreakBefore/>"),
    pages: ["A\nB", "C"],
    estimated: false,
  },
  {
    what: "a page that is a scan is told, and keeps its number",
    body: `${p("A")}<w:p>${BREAK}<pic:pic></pic:pic></w:p>${p("C", BREAK)}<v:imagedata/>`,
    pages: ["A", "[picture]", "C\n[picture]"],
    estimated: false,
  },
  {
    what: "tabs, line breaks and fixed hyphens stay, deleted text and field codes do not",
    body: `${BREAK}<w:p><w:tab/><w:t xml:space="preserve">a </w:t><w:br w:type="column"/><w:t>10</w:t><w:noBreakHyphen/><w:t>20</w:t><w:tab/><w:delText>gone</w:delText><w:instrText>PAGE</w:instrText><w:t/><w:t>&lt;c</w:t></w:p>`,
    pages: ["a\n10-20\t<c"],
    estimated: true,
  },
  {
    what: "the last word of a text box joins no word of the paragraph around it",
    body: `<w:p><w:t>See</w:t><w:txbxContent>${p("a box")}</w:txbxContent><w:t>here</w:t></w:p>`,
    pages: ["See\na box\nhere"],
    estimated: true,
  },
  {
    what: "a table's row is a line in which an empty cell keeps its place",
    body: `${row(p("Fee"), p("Due"), p("Paid"))}${row(p("20"), "<w:p/>", p("May"))}${row("<w:p/>", p("June"))}${row(`<w:gridSpan w:val="2"/>${p("Total")}`, p("1"))}${p("End")}`,
    pages: ["Fee\tDue\tPaid\n20\t\tMay\n\tJune\nTotal\t\t1\nEnd"],
    estimated: true,
  },
  {
    what: "a table's longer cells keep their paragraphs apart",
    body: row(p("Ada"), p("Roof") + p("Roof") + p("a</w:t><w:br/><w:t>b")) + p("End"),
    pages: ["Ada\n\tRoof\n\tRoof\n\ta\n\tb\nEnd"],
    estimated: true,
  },
  {
    what: "what follows a tracked change is read, whatever its author is called",
    body: `<w:pPr><w:rPr><w:del w:author="Ada > Bo"/></w:rPr></w:pPr>${p("A")}`,
    pages: ["A"],
    estimated: true,
  },
  {
    what: "moved text and a drawing's form for older programs don't repeat what is read",
    body: `<w:moveFrom w:id="1">${p("moved")}</w:moveFrom><w:pPr><w:moveFrom w:id="1"/></w:pPr>${p("moved")}<mc:Choice>${p("box")}</mc:Choice><mc:Fallback>${p("box")}</mc:Fallback>`,
    pages: ["moved\nbox"],
    estimated: true,
  },
  {
    what: "a form's ticks and choices stand where they are seen",
    body: [
      '<w:checkBox><w:default w:val="0"/><w:checked/></w:checkBox>',
      '<w:checkBox><w:default w:val="1"/><w:checked w:val="0"/></w:checkBox>',
      '<w:checkBox><w:default w:val="1"/></w:checkBox>',
      '<w:ddList><w:result w:val="1"/><w:listEntry w:val="A"/><w:listEntry w:val="B &amp; C"/></w:ddList>',
      '<w:ddList><w:listEntry w:val="A"/></w:ddList>',
      "<w:textInput/>",
    ]
      .map((field, at) => `<w:fldChar><w:ffData>${field}</w:ffData></w:fldChar>${p(`${at}`)}`)
      .join(""),
    pages: ["[x]\n0\n[ ]\n1\n[x]\n2\nB & C\n3\nA\n4\n5"],
    estimated: true,
  },
  {
    what: "a raised number, a fraction and a symbol keep their meaning, and a reading isn't repeated",
    body: `<w:p><w:r><w:t>10</w:t></w:r><w:r><w:rPr><w:vertAlign w:val="superscript"/></w:rPr><w:t>-6</w:t></w:r><w:r><w:t> m</w:t></w:r><m:oMath><m:f><m:num><m:t>1</m:t></m:num><m:den><m:t>2</m:t></m:den></m:f></m:oMath><w:rt><w:t>said</w:t></w:rt><w:sym w:font="Symbol" w:char="F0A3"/><w:t>\uf0fe</w:t></w:p>`,
    pages: ["10⁻⁶ m(1)/(2)≤☑"],
    estimated: true,
  },
  {
    what: "a formula's lines stay apart, and a page can begin with it",
    body: `${p("A")}<w:p><m:oMath><m:r><w:lastRenderedPageBreak/><m:t>a=b</m:t></m:r><m:r><w:br/></m:r></m:oMath><m:oMath><m:t>b=c</m:t></m:oMath></w:p>`,
    pages: ["A", "a=b\nb=c"],
    estimated: false,
  },
  {
    what: "what was struck through by hand is marked, to the end of its paragraph",
    body: `<w:p><w:r><w:t>Pay </w:t></w:r><w:r><w:rPr><w:strike/></w:rPr><w:t>9</w:t></w:r><w:r><w:rPr><w:dstrike/></w:rPr><w:t>9</w:t></w:r><w:r><w:rPr><w:strike w:val="false"/><w:rPrChange><w:rPr><w:strike/></w:rPr></w:rPrChange></w:rPr><w:t> 7</w:t></w:r></w:p>${p("all").replace("<w:t>", "<w:strike/><w:t>")}${p("End")}`,
    pages: ["Pay ~~99~~ 7\n~~all~~\nEnd"],
    estimated: true,
  },
  {
    what: "a formula is marked as struck through only when it is",
    body: `<w:p><w:r><w:strike/><w:t>Old: </w:t></w:r><m:oMath><m:r><w:rPr><w:strike/></w:rPr><m:t>x</m:t></m:r></m:oMath><m:oMath><m:r><w:rPr><w:strike w:val="0"/></w:rPr><m:t>=5</m:t></m:r></m:oMath></w:p>`,
    pages: ["~~Old: x~~=5"],
    estimated: true,
  },
  {
    what: "without marks a page ends with the paragraph that fills it",
    body: p(long(2000)) + p(long(2000)) + p("end"),
    pages: [`${long(2000)}\n${long(2000)}`, "end"],
    estimated: true,
  },
  {
    what: "too few marks are not trusted",
    body: p(long(7000)) + p(long(7000)) + p("end", BREAK) + p(long(9)),
    pages: [long(7000), long(7000), `end\n${long(9)}`],
    estimated: true,
  },
]) {
  // Each case is a test of its own, so a failure names its case and the others still run.
  test(`Word: ${what}`, () => {
    const found = extractWordPages(word(body));
    // No case has a part beside the body, so the notes must stay empty.
    assert.deepEqual([found.pages, found.estimated, found.notes], [pages, estimated, ""]);
  });
}

test("Word: what a comparison struck through by a style is marked, and what is left out is told", () => {
  // `format` is placed in the run's properties as it is, so an empty string means a plain run.
  const run = (text: string, format: string) =>
    `<w:r><w:rPr>${format}</w:rPr><w:t>${text}</w:t></w:r>`;
  const deleted = '<w:rStyle w:val="Del"/>';
  // "not " is struck only through its style, "sublet" has the same style but switches the strike
  // off, and " never" is hidden. The last paragraph takes the style as a whole, with its attribute
  // in single quotes, so both kinds of quotes have to be read.
  const body = `<w:p><w:pStyle w:val="Clause"/>${run("May ", "")}${run("not ", deleted)}${run("sublet", `${deleted}<w:strike w:val="0"/>`)}${run(" never", "<w:vanish/>")}</w:p><w:p><w:pStyle w:val='Del'></w:pStyle>${run("Void", "")}</w:p>`;
  // "Clause" carries only a numbering reference: it adds nothing to the page text but calls for
  // the second remark.
  const styles =
    '<w:styles><w:style w:styleId="Del"><w:rPr><w:strike/></w:rPr></w:style><w:style w:styleId="Clause"><w:numPr><w:numId w:val="1"/></w:numPr></w:style></w:styles>';
  const { pages, remarks } = extractWordPages(word(body, { "word/styles.xml": styles }));
  assert.deepEqual(pages, ["May ~~not ~~sublet\n~~Void~~"]);
  assert.deepEqual(remarks, [
    "Text that is formatted as hidden, if there is any, is left out.",
    "Numbers and bullets that Word itself puts before paragraphs, such as a clause's number, are left out.",
  ]);
});

test("Word: a repeated header counts once among the notes", () => {
  // The footer has a paragraph without text, which must not leave an empty line in the notes.
  const parts = {
    "word/header1.xml": `<pic:pic/>${p("Draft")}`,
    "word/header2.xml": p("Draft"),
    "word/footer1.xml": p(""),
    "word/comments.xml": p("Too") + p("long"),
  };
  assert.equal(extractWordPages(word(p("A"), parts)).notes, "Draft\nToo long");
  // The flat text goes by part name, so the comments precede the body. The pattern is open at its
  // end because the header parts follow.
  assert.match(
    extractOfficeText("docx", word(p("A"), parts)),
    /^\[word\/comments.xml\]\nToo long\n\n\[word\/document.xml\]\nA\n\n/,
  );
  // The heading counts towards the limit: its line takes 20 characters, which leaves 23,980 of the
  // 30,000.
  assert.equal(extractOfficeText("docx", word(p(long(30_000)))).length, 24_000);
});

test("Word: each comment has a line, with its words whole, and a cut is told", () => {
  const comments = (...texts: string[]) =>
    texts.map((text) => `<w:comment w:id="1">${text}</w:comment>`).join("");
  const notesWith = (xml: string) =>
    extractWordPages(word(p("A"), { "word/comments.xml": xml })).notes;
  // One word over two text elements has to join without a space, while the paragraph after it is
  // set off by one.
  const split = "<w:p><w:t>offi</w:t></w:r><w:r><w:t>cial</w:t></w:p>";
  // Two equal comments stay two lines, unlike the repeated header above.
  assert.equal(notesWith(comments(split + p("offer"), p("OK"), p("OK"))), "official offer\nOK\nOK");
  // 300 comments of 4,000 characters make 1,200,000, which is past the limit of 1,000,000.
  const lines = notesWith(comments(...Array(300).fill(p(long(4000))))).split("\n");
  assert.deepEqual(
    lines.slice(-2).map((line) => line.slice(0, 52)),
    [long(52), "(These notes were cut at 1,000,000 characters.)"],
  );
});

test("Word: notes and comments are tied to their places, and a deleted footnote is gone", () => {
  const note = (kind: string, id: number, text: string) =>
    `<w:${kind} w:id="${id}">${p(text)}</w:${kind}>`;
  const to = (kind: string, id: number) => `<w:${kind}Reference w:id="${id}"/>`;
  // Footnotes are numbered by where they are referred to, not by id: 7 comes first and becomes 1,
  // 3 is deleted and takes no number, and 2 becomes 2.
  const body = `<w:p><w:t>Rent</w:t>${to("footnote", 7)}<w:del>${to("footnote", 3)}</w:del><w:t> is due</w:t>${to("footnote", 2)}${to("comment", 0)}</w:p>`;
  const { pages, notes } = extractWordPages(
    word(body, {
      "word/footnotes.xml": [2, 3, 7].map((id) => note("footnote", id, `${id}`)).join(""),
      "word/comments.xml": note("comment", 0, "When?").replace(" ", ' w:author="Ada &amp; Co" '),
    }),
  );
  assert.deepEqual(pages, ["Rent[footnote 1] is due[footnote 2][comment 1]"]);
  // The notes keep the order of their own part, so footnote 2 is listed before footnote 1.
  assert.equal(notes, "[footnote 2] 2\n[footnote 1] 7\n[comment 1, Ada & Co] When?");
});

test("Word: the body is found under the name that Word on the web gives it", () => {
  assert.deepEqual(extractWordPages(makeOfficeFile({ "word/document2.xml": p("A") })).pages, ["A"]);
});

/**
 * Ids follow the position: the first target is r0.
 */
const rels = (...targets: string[]) =>
  targets.map((target, at) => `<Relationship Id="r${at}" Target="${target}"/>`).join("");
/**
 * Every entry has the same plain id, so a slide can be found only by its r:id.
 */
const order = (...ids: number[]) => ids.map((id) => `<p:sldId id="9" r:id="r${id}"/>`).join("");

test("slides come in the presentation's order, with the notes that each one names", () => {
  // The order 1, 2, 0 leads to slide2, a.png and slide1. The picture is no slide part and must
  // drop out even though it holds text. The notes are found through slide2's own relationships,
  // relative to its folder, and their slide number is left out.
  const deck = makeOfficeFile({
    "ppt/presentation.xml": order(1, 2, 0),
    "ppt/_rels/presentation.xml.rels": rels("slides/slide1.xml", "slides/slide2.xml", "a.png"),
    "ppt/a.png": p("picture"),
    "ppt/slides/slide1.xml": "<a:p><a:t>Last</a:t><a:br/><a:t>words</a:t></a:p><a:p></a:p>",
    "ppt/slides/slide2.xml": `${p("First")}<p:pic/><p:pic/>${p("point")}`,
    "ppt/slides/_rels/slide2.xml.rels": rels("../layout.xml", "../notesSlides/notesSlide1.xml"),
    "ppt/notesSlides/notesSlide1.xml": `${p("Smile")}<a:fld type="slidenum">${p("2")}</a:fld>`,
  });
  assert.deepEqual(extractSlides(deck).slides, [
    { text: "First\npoint\n[picture]", notes: "Smile" },
    { text: "Last\nwords", notes: "" },
  ]);
});

test("charts, SmartArt and comments are read with their slide, and after a Word file's body", () => {
  // `idx` is what ties a value to its label.
  const points = (...values: unknown[]) =>
    values.map((value, at) => `<c:pt idx="${at}"><c:v>${value}</c:v></c:pt>`).join("");
  // Removing North's first value leaves 7 at idx 1, so it must pair with the second label, 39234,
  // shown as 2007-06-01 because of the format code. South's labels have two levels: 2007 is saved
  // at idx 0 only and is carried on to Q4.
  const chart = `<c:title>${p("Sales")}</c:title><c:ser><c:tx>${points("North")}</c:tx><c:cat><c:formatCode>mmm</c:formatCode>${points(39203, 39234)}</c:cat><c:val>${points("", 7).replace(/^.*?<\/c:pt>/, "")}</c:val></c:ser><c:ser><c:tx>${points("South")}</c:tx><c:cat><c:lvl>${points("Q3", "Q4")}</c:lvl><c:lvl>${points(2007)}</c:lvl></c:cat><c:val>${points(8, 9)}</c:val></c:ser>`;
  const smartArt = `<dgm:t>${p("Chair")}</dgm:t><dgm:t>${p("Treasurer")}</dgm:t>`;
  const deck = makeOfficeFile({
    "ppt/slides/slide1.xml": `<p:sld show="0">${p("Results")}</p:sld>`,
    "ppt/slides/_rels/slide1.xml.rels": rels(
      "../charts/chart1.xml",
      "../diagrams/data1.xml",
      "../comments/comment1.xml",
      "../comments/modernComment_1.xml",
    ),
    "ppt/comments/comment1.xml": "<p:cm><p:pos/><p:text>Why &lt; 9?</p:text></p:cm>",
    "ppt/comments/modernComment_1.xml": `<p188:cm>${p("Check")}<p188:reply>${p("Done")}</p188:reply></p188:cm>`,
    "ppt/charts/chart1.xml": chart,
    "ppt/diagrams/data1.xml": smartArt,
  });
  const lines =
    "[chart] Sales; North: 2007-06-01 7; South: 2007 Q3 8, 2007 Q4 9\n[diagram] Chair; Treasurer";
  assert.equal(
    extractSlides(deck).slides[0]?.text,
    `(This slide is hidden in the show.)\nResults\n${lines}\n[comment] Why < 9?\n[comment] Check; Done`,
  );
  const parts = { "word/charts/chart1.xml": chart, "word/diagrams/data1.xml": smartArt };
  // In a Word file the same lines belong to the notes, not to a page.
  assert.equal(extractWordPages(word(p("A"), parts)).notes, lines);
});

test("without an order, slide 10 follows slide 9", () => {
  // Compared as plain strings, "slide10" would come before "slide9".
  const deck = makeOfficeFile({
    "ppt/slides/slide10.xml": p("10"),
    "ppt/slides/slide9.xml": p("9"),
  });
  assert.deepEqual(
    extractSlides(deck).slides.map((slide) => slide.text),
    ["9", "10"],
  );
});

test("a Word file whose only text is a chart, or its letterhead, is read", () => {
  // Text in another part is enough: the empty page is returned instead of an error.
  const { pages, notes } = extractWordPages(word(p(""), { "word/header1.xml": p("Acme Ltd") }));
  assert.deepEqual([pages, notes], [[""], "Acme Ltd"]);
});

test("a file without its parts, without text or with too much of it says so", () => {
  // The limit has to count a slide each time it is listed: five times 1,000,000 characters from a
  // single part.
  const oneSlideOften = makeOfficeFile({
    "ppt/presentation.xml": order(0).repeat(5),
    "ppt/_rels/presentation.xml.rels": rels("slides/slide1.xml"),
    "ppt/slides/slide1.xml": p(long(1_000_000)),
  });
  assert.throws(() => extractSlides(oneSlideOften), /exceeds the limit for a text copy/);
  assert.throws(() => extractSlides(word(p("A"))), /No supported Office XML text entries/);
  assert.throws(() => extractWordPages(oneSlideOften), /No supported Office XML text entries/);
  // A picture's placeholder doesn't count as text.
  assert.throws(() => extractWordPages(word(`${p(" ")}<pic:pic/>`)), /no extractable text/);
  const picture = makeOfficeFile({ "ppt/slides/slide1.xml": "<p:pic/>" });
  const withoutSlides = makeOfficeFile({ "ppt/presentation.xml": "<p:sldIdLst/>" });
  for (const deck of [picture, withoutSlides]) {
    assert.throws(() => extractSlides(deck), /no extractable text/);
  }
});
