/*
 * Feeds small PDFs built in memory through a reader and compares the resulting text exactly,
 * blanks included, since blanks are what holds an amount in its column. These PDFs go through the
 * real worker, so the page reader, the form values and the remarks are tested together. One test
 * calls the lookup of missing characters directly. The tests of failures and of the memory replace
 * the worker with a short script, so that they depend on the queue, the limits and the remembered
 * outcomes and not on any PDF's content.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { asActualText, inJapanese, makePdf } from "../testing/documents.ts";
import { createActualText } from "./actual-text.ts";
import { PdfEngineUnavailableError } from "./job.ts";
import { createPdfReader } from "./pdf-reader.ts";

/**
 * The code travels in the URL itself, so no worker file is needed on disk. Encoding keeps line
 * breaks and signs such as # or % part of the code, where a bare # would cut it off.
 */
const script = (code: string) => new URL(`data:text/javascript,${encodeURIComponent(code)}`);
/**
 * The reply is source text that the worker evaluates, not a value that is passed to it. That is
 * why a caller can write threadId in it and get the number of the thread that answered.
 */
const replying = (reply: string) =>
  script(`import { parentPort, threadId } from "node:worker_threads";
    parentPort.postMessage(${reply});`);
const LONG = "word ".repeat(10).trim();
/**
 * The loop blocks its thread, which neither answers nor exits. The reply can then be settled by
 * the host's clock or memory watch alone, and the thread ends when it is terminated.
 */
const NEVER_ENDS = script("for (;;);");

test("pages are marked, and a thin text layer does not count as one", async () => {
  const { extractPdfText } = createPdfReader();
  // 24 words make 119 characters. With two page marks of 9 and a gap of 2, the text has 139, or
  // 69.5 a page. Less 10 for the mark that is 59.5, above the 50 that count as a text layer,
  // although the second page is empty.
  const words = "word ".repeat(24).trim();
  const pdf = makePdf([words, ""]);
  const before = Buffer.from(pdf);
  const text = `[page 1]\n${words}\n\n[page 2]\n`;
  assert.deepEqual(await extractPdfText(pdf), {
    pageCount: 2,
    text,
    charCount: text.length,
    hasTextLayer: true,
    signatures: [],
  });
  // The worker gets its bytes by transfer, which empties the buffer that is handed over. The
  // reader has to transfer a copy, or the caller's PDF would have no bytes left here.
  assert.deepEqual(pdf, before);
  // Two pages of 40 characters give 100 with their marks, or 50 a page. Less 10 that is 40, below
  // the 50 needed.
  const thin = await extractPdfText(makePdf(["x".repeat(40), "x".repeat(40)]));
  assert.equal(thin.hasTextLayer, false);
});

// A row's content begins and ends inside a string that is being drawn, so a leading ") Tj" closes
// an empty one and a trailing "(" opens the last. Td counts from the start of the current line,
// not from the end of its text: after two steps of 60, "-120 -14 Td" is back in the first column,
// one line down. In the bold amount, the copy lies 0.3 to the right, less than a tenth of the 10
// point height, and is dropped as a reprint.
for (const [what, content, text] of [
  ["a ligature leaves its word whole", "o) Tj /Span BMC (ffi) Tj EMC (cial", "official"],
  [
    "a turned page's words are whole, too",
    ") Tj 0 1 -1 0 400 100 Tm (o) Tj /Span BMC (ffi) Tj EMC (cial) Tj 90 0 Td (rent) Tj 90 0 Td (9",
    "official  rent  9",
  ],
  [
    "what only an ActualText tells is read, and a digit that nothing tells is shown",
    `${asActualText("1,2")}.50 or 3.${inJapanese("\0\0")}`,
    "1,2.50 or 3.\ufffd\ufffd",
  ],
  [
    "an amount that a browser drew twice to make it bold stands there once, also when only ActualTexts tell its digits",
    `${asActualText("8").repeat(2)}.50) Tj 1 Tr 0 0 Td (${asActualText("8").repeat(2)}.50`,
    "88.50",
  ],
  [
    "an amount beside Hebrew has all its digits, also when only an ActualText tells them",
    `${asActualText("8.50")}) Tj 60 0 Td /F3 10 Tf (CBA) Tj /F1 10 Tf (`,
    "אבג 8.50",
  ],
  ["a spaced heading is made of words", ") Tj 3 Tc (Annual report) Tj 0 Tc (", "Annual report"],
  [
    "a tick is no number, and a wide number no tick",
    "Paid ) Tj /F4 10 Tf (4) Tj /F1 10 Tf ( ) Tj /F5 10 Tf (4N4) Tj /F1 10 Tf ( ) Tj /F5 10 Tf (4) Tj /F1 10 Tf (",
    "Paid ✔ 4N4 4",
  ],
  ["lines stay apart", "Office) Tj 0 -14 Td (Ostholm", "Office\nOstholm"],
  ["text further back joins no word", ") Tj 90 0 Td (Plan) Tj -90 0 Td (Goal", "Plan Goal"],
  [
    "an amount stands below its heading, whatever cell before it is empty",
    "For) Tj 60 0 Td (Debit) Tj 60 0 Td (Credit) Tj -120 -14 Td (Gift) Tj 120 0 Td (20) Tj -60 -14 Td (7) Tj 60 0 Td (8",
    "For   Debit  Credit\nGift         20\n      7      8",
  ],
  [
    "an amount keeps its column below a cell of several lines, whatever else is printed in the margin",
    ") Tj 0 -1 1 0 500 400 Tm (Form 7) Tj 1 0 0 1 10 700 Tm (For) Tj 60 0 Td (Debit) Tj 60 0 Td (Credit) Tj -120 -14 Td (A large) Tj 0 -14 Td (gift) Tj 120 -14 Td (20.00 EUR",
    "Form 7\nFor  Debit  Credit\nA large\ngift\n            20.00 EUR",
  ],
  [
    "an amount stands beside its label, also when the labels were printed first",
    "Net) Tj 0 -14 Td (Rebate) Tj 0 -14 Td (Total) Tj 60 28 Td (EUR 9.50) Tj 0 -28 Td (9.70",
    "Net    EUR 9.50\nRebate\nTotal  9.70",
  ],
  [
    "a number beside a page's columns of text stays out of their sentences",
    `${LONG}) Tj 0 -14 Td (${LONG}) Tj 400 14 Td (${LONG}) Tj 0 -14 Td (2026`,
    `${LONG}\n${LONG}\n${LONG}\n2026`,
  ],
  [
    "a number at the end of a narrow column takes no word out of the next one",
    "Rent is due) Tj 0 -14 Td (since) Tj 0 -14 Td (2026.) Tj 90 28 Td (The tenant) Tj 0 -14 Td (may) Tj 0 -14 Td (not sublet",
    "Rent is due\nsince\n2026.\nThe tenant\nmay\nnot sublet",
  ],
  [
    "a table's cells of several lines stay whole",
    "Pays) Tj 0 -14 Td (not late) Tj 90 14 Td (7.00) Tj 60 0 Td (Not) Tj 0 -14 Td (true",
    "Pays\nnot late\n7.00  Not\ntrue",
  ],
  [
    "the small numbers in a judgment's margin stand beside their paragraphs, also when they were printed last",
    ") Tj 30 0 Td (The tenant) Tj 0 -14 Td (may not) Tj 0 -14 Td (The owner) Tj /F1 7 Tf -30 31 Td (21) Tj 0 -28 Td (22",
    "21  The tenant\nmay not\n22  The owner",
  ],
  [
    "a second column's numbers stay out of the first one's text",
    "The men) Tj 0 -14 Td (were paid) Tj 0 -14 Td (in cash.) Tj 90 28 Td (2005) Tj 0 -14 Td (2006) Tj 0 -14 Td (2007) Tj 40 28 Td (Warning) Tj 0 -14 Td (Trial) Tj 0 -14 Td (Appeal",
    "The men\nwere paid\nin cash.\n2005\n2006\n2007\nWarning\nTrial\nAppeal",
  ],
  [
    "a table that was printed column by column has its rows",
    "For) Tj 0 -14 Td (Gift) Tj 0 -14 Td (Rent) Tj 60 28 Td (Debit) Tj 0 -28 Td (7.00) Tj 60 28 Td (Credit) Tj 0 -14 Td (20.00",
    "For   Debit  Credit\nGift         20.00\nRent  7.00",
  ],
  [
    "an amount that was printed twice to make it bold stands there once",
    "Total) Tj 60 0 Td (9.50) Tj 0.3 0 Td (9.50",
    "Total  9.50",
  ],
  [
    "a page's number and their total stay two words",
    "Page 1 of) Tj ET q 1 0 0 1 58 700 cm /Total Do Q BT (",
    "Page 1 of 9",
  ],
  [
    "text boxes whose lines overlap keep their words apart",
    ") Tj 60 0 Td (Sex) Tj -50 -3 Td (Married in 2024",
    "Sex Married in 2024",
  ],
  ["a divided word is joined", "The offi-) Tj 0 -14 Td (cial report", "The official report"],
  [
    "a word that a browser divided is joined, too",
    `The offi${inJapanese("\u2010")}) Tj 0 -14 Td (cial report`,
    "The official report",
  ],
  ["words that share their end stay two", "Kauf-) Tj 0 -14 Td (und Miet", "Kauf-\nund Miet"],
  ["an address keeps its hyphen", "See a.b/c-) Tj 0 -14 Td (d", "See a.b/c-\nd"],
  [
    "a footnote's number joins no amount",
    "120) Tj 4 Ts /F1 6 Tf (1, 2) Tj 0 Ts /F1 10 Tf ( euros",
    "120¹, ² euros",
  ],
  [
    "a smaller number in the middle of its cell isn't raised",
    "Total) Tj 26 1.5 Td /F1 6 Tf (120",
    "Total 120",
  ],
  [
    "an accent belongs to the letter that it lies over, while an apostrophe stays",
    ") Tj [(M\\310) 450 (uller, Garc\\302) 310 (\\365a, Universit\\301) 450 (a, Fran\\313) 420 (cois, ) 0 (\\302) 500 (Ecole, C) 530 (\\313) -190 (elik: it\\302s O\\302Neill)] TJ (",
    "Müller, García, Università, François, École, Çelik: it´s O´Neill",
  ],
] as const) {
  // A reader of its own gives each row a fresh memory and queue, so no row can be answered from
  // another's outcome.
  test(`a page reads as on paper: ${what}`, async () => {
    const extraction = await createPdfReader().extractPdfText(makePdf([content]));
    assert.equal(extraction.text, `[page 1]\n${text}`);
  });
}

test("a page stays readable when its missing characters can't be looked up", async (t) => {
  // The mock keeps the warning out of the test's output and counts it. It is undone when the test
  // ends.
  const warn = t.mock.method(console, "warn", () => {});
  const place = { transform: [1, 0, 0, 1, 10, 700], width: 9, height: 9 };
  const item = { str: "3.\0", dir: "ltr", fontName: "F1", hasEOL: false, ...place };
  // A rejection that got through would fail the whole PDF, because the page reader awaits this
  // lookup before it reads any text.
  const getData = () => Promise.reject(new Error("out of memory"));
  // The items are completed in place and nothing is returned, so the item itself is checked
  // afterwards. Its unread character has to stay, since the page reader later puts a visible sign
  // there.
  await createActualText({ getData }).complete([item], 1);
  assert.equal(item.str, "3.\0");
  assert.equal(warn.mock.callCount(), 1);
});

test("digital signatures are named, which a page only draws", async () => {
  const signed = (details: string) =>
    `<< /FT /Sig /V << /ByteRange [0 1 2 3] /Contents <00> ${details} >> >>`;
  // The time is cut after the minutes and its offset isn't applied, so 10:22 is the time as the
  // signature states it, not in UTC.
  const anna = signed("/Name (Anna Berg) /M (D:20260304102233+01'00')");
  const pdf = makePdf(
    ["Contract"],
    [],
    `/SigFlags 3 /Fields [${anna} ${signed("")} ${signed("/SubFilter /ETSI.RFC3161")}]`,
  );
  const { signatures } = await createPdfReader().extractPdfText(pdf);
  // The second signature has neither name nor time, which gives the substitute without brackets.
  // The third proves a time and no person, and is left out by its SubFilter.
  assert.deepEqual(signatures, ["Anna Berg (2026-03-04 10:22)", "somebody the file doesn't name"]);
});

// The library needs its character maps to turn such a font's codes into text. The worker names
// their folder in cMapUrl.
test("an Asian font that the PDF doesn't embed is read", async () => {
  const { text } = await createPdfReader().extractPdfText(makePdf([inJapanese("請求書")]));
  assert.equal(text, "[page 1]\n請求書");
});

// The codes are UTF-16 in hexadecimal, four digits a character. F731 less F700 is 31, the code of
// "1", while 002C is already a comma and stays. FEE3 and FEAE are drawn forms that normalizing
// turns into the plain letters, and 0000 becomes the replacement sign.
for (const [what, written, text] of [
  ["Arabic letters are given as they are typed, and not as they are drawn", "FEE3FEAE", "مر"],
  ["digits in the old style are digits", "F731F732002CF730F735", "12,05"],
  ["an amount shows where the PDF doesn't tell a digit", "003100000034", "1\ufffd4"],
] as const) {
  test(what, async () => {
    // A note's contents bring their characters without a font, so these codes reach the page's
    // text as they are. Its Rect lies at the height of the "A", which puts it on the same line.
    const note = `<< /Subtype /FreeText /Rect [10 700 90 710] /Contents <FEFF${written}> >>`;
    const extraction = await createPdfReader().extractPdfText(makePdf(["A"], [note]));
    assert.equal(extraction.text, `[page 1]\nA ${text}`);
  });
}

test("what was filled into a form stands beside its labels, but nothing that is hidden", async () => {
  // The fields share one name, so their values can be told apart by their place but not by what
  // they are called.
  const field = (rect: string, rest: string) =>
    `<< /Subtype /Widget /T (Text1) /Rect [${rect}] ${rest} >>`;
  // The choice stores 7 but has to read as July, the label of that option. The hidden field and
  // the password have the same Rect as "Ada", so either of them would show up beside "Name:" if it
  // were let through.
  const pdf = makePdf(
    ["Name:) Tj 100 0 Td (Month:) Tj -100 -30 Td (Remarks) Tj 0 -60 Td (Paid) Tj 60 0 Td (Due"],
    [
      field("50 695 100 710", "/FT /Tx /V (Ada)"),
      field("150 695 200 710", "/FT /Ch /V (7) /Opt [[(6) (June)] [(7) (July)]]"),
      field("10 640 200 660", "/FT /Tx /V (None so far)"),
      field("40 608 50 618", "/FT /Btn /V /On /AP << /N << /On 3 0 R /Off 3 0 R >> >>"),
      field("100 608 110 618", "/FT /Btn /Ff 32768"),
      "<< /Subtype /FreeText /Rect [120 605 200 620] /Contents (in August) >>",
      field("50 695 100 710", "/FT /Tx /V (hidden) /F 2"),
      "<< /Subtype /Popup /Contents (a comment's window, which has no place) >>",
      field("50 695 100 710", "/FT /Tx /V (password) /Ff 8192"),
    ],
  );
  const { text } = await createPdfReader().extractPdfText(pdf);
  assert.equal(
    text,
    "[page 1]\nName: Ada Month: July\nRemarks None so far\nPaid [x] Due [ ] in August",
  );
});

test("a comment on a page leaves the page's drawn accents with their letters", async () => {
  const comment = "<< /Subtype /Text /Rect [900 698 920 716] /Contents (f\\374r wen?) >>";
  // In a 10 point font, 450 moves back by 4.5 points. That lies between a fifth of the height and
  // the whole of it, so the accent counts as drawn over the "u". The comment is added after
  // letters and accents have been joined.
  const { text } = await createPdfReader().extractPdfText(
    makePdf([") Tj [(M\\310) 450 (uller)] TJ ("], [comment]),
  );
  assert.equal(text, "[page 1]\nMüller\n[comment] für wen?");
});

test("what was filled into a form's table stands below its heading", async () => {
  const value = (rect: string) => `<< /Subtype /Widget /FT /Tx /Rect [${rect}] /V (7) >>`;
  const pdf = makePdf(
    ["Day) Tj 60 0 Td (Hotel) Tj 60 0 Td (Taxi) Tj -120 -20 Td (Monday"],
    [value("1 700 8 712"), value("130 678 170 692")],
  );
  const { text } = await createPdfReader().extractPdfText(pdf);
  // The Hotel cell is empty, and blanks alone tell whose amount this is: both "Taxi" and the 7
  // below it begin after 15 characters.
  assert.equal(text, "[page 1]\n 7 Day  Hotel  Taxi\nMonday         7");
});

test("what was struck out or remarked in a PDF program stands below its line, and moves no amount", async () => {
  // The Rect is in the page's corner, away from the text. The QuadPoints are what lies over the
  // struck words.
  const strike = (quad: string, rest = "") =>
    `<< /Subtype /StrikeOut /Rect [0 0 9 9] /QuadPoints [${quad}] ${rest} >>`;
  const pdf = makePdf(
    ["For) Tj 60 0 Td (Debit) Tj 60 0 Td (Credit) Tj -120 -14 Td (Gift) Tj 120 0 Td (20"],
    [
      strike("8 696 40 696 8 684 40 684", "/Contents (Gift)"),
      strike("128 696 150 696 128 684 150 684", "/F 2"),
      "<< /Subtype /Caret /Rect [38 684 42 696] /T (Ada) /Contents (Not a\\ngift) >>",
      "<< /Subtype /Text /Rect [900 698 920 716] /Contents (For whom?) >>",
      "<< /Subtype /Link /Rect [8 684 40 696] /Contents (a link's description) >>",
    ],
  );
  const { text } = await createPdfReader().extractPdfText(pdf);
  // "Credit" and 20 both begin after 13 characters, as they would without remarks. The strike with
  // "/F 2" and the link's description are left out, and the line break in Ada's remark becomes a
  // blank, which keeps the remark on one line.
  assert.equal(
    text,
    "[page 1]\nFor   Debit  Credit\n[comment] For whom?\nGift         20\n[struck out: Gift]\n[to insert, Ada] Not a gift",
  );
});

test("in a Hebrew form, the values follow the labels to their right", async () => {
  const value = (left: number, text: string) =>
    `<< /Subtype /Widget /FT /Tx /Rect [${left} 698 ${left + 40} 712] /V (${text}) >>`;
  // Read from the right, the order is the label at 300, its value at 240, the label at 150 and its
  // value at 90. The letters are drawn from left to right and come out reversed, but the digits of
  // 12345 must not.
  const labels = ") Tj /F3 10 Tf 290 0 Td (AB) Tj -150 0 Td (C";
  const pdf = makePdf([labels], [value(240, "12345"), value(90, "44")]);
  const { text } = await createPdfReader().extractPdfText(pdf);
  assert.equal(text, "[page 1]\nבא 12345 ג 44");
});

test("what was filled into a scanned form is read", async () => {
  const value = (left: number) =>
    `<< /Subtype /Widget /FT /Tx /Rect [${left} 700 ${left + 20} 712] /V (Ada) >>`;
  const { text } = await createPdfReader().extractPdfText(makePdf([""], [value(10), value(90)]));
  // How many blanks stand before and between the values is left open, since there is no printed
  // text to align them with.
  assert.match(text, /^\[page 1\]\n *Ada +Ada$/);
});

test("a form on a page that is shown turned keeps its values beside their labels", async () => {
  const value = "<< /Subtype /Widget /FT /Tx /Rect [388 80 402 140] /V (Ada) >>";
  // This is no annotation: it closes the page's list of them, sets the page's rotation and opens
  // an unused list for the bracket that follows.
  const turnPage = "] /Rotate 90 /Unused [";
  // The text runs up the page. Measured along its line, "Name" at 400, 10 lies at x 10 and y -400,
  // and "Signed" at y -440, one line below. The field's left end is at 80 on that scale, to the
  // right of "Name".
  const lines = ") Tj 0 1 -1 0 400 10 Tm (Name) Tj 0 -40 Td (Signed";
  const { text } = await createPdfReader().extractPdfText(makePdf([lines], [value, turnPage]));
  assert.equal(text, "[page 1]\nName  Ada\nSigned");
});

test("a PDF over a limit fails, and the queue goes on", async () => {
  const { extractPdfText } = createPdfReader();
  const pdf = makePdf(Array(12).fill("x".repeat(100)));
  // The three are queued at once, so the last one also shows that a failed job lets the next one
  // start. Pages 1 to 9 count 111 characters each with mark and gap, 999 in all, and page 10
  // passes the limit of 1,000. The limits are part of the key, so one call's failure isn't given
  // to another.
  await Promise.all([
    assert.rejects(extractPdfText(pdf, { maxPages: 11 }), {
      message: "PDF has 12 pages, above the 11 page limit.",
    }),
    assert.rejects(extractPdfText(pdf, { maxChars: 1000 }), {
      message: "The PDF's text is longer than 1,000 characters.",
    }),
    assert.doesNotReject(extractPdfText(pdf)),
  ]);
});

/**
 * Grows by 500 MiB at each reading. The first is the baseline, the second shows a growth of 500
 * and passes, and the third shows 1,000, above the 768 allowed.
 */
let memory = 0;
for (const [workerFile, options, message] of [
  [NEVER_ENDS, { timeoutMs: 50 }, "PDF text extraction took longer than 0.05 s."],
  [
    NEVER_ENDS,
    { readMemory: () => (memory += 500 * 1024 * 1024) },
    "PDF text extraction used more than 768 MiB of memory.",
  ],
  [script("process.exit(3)"), {}, "PDF text extraction stopped with exit code 3."],
  [replying("7"), {}, "PDF text extraction returned something unreadable."],
] as const) {
  test(`a failure is reported and remembered: ${message}`, async () => {
    const { extractPdfText } = createPdfReader({ workerFile });
    const failure = () => extractPdfText(Buffer.from("pdf"), options).catch((error) => error);
    const first = await failure();
    assert.equal(first.message, message);
    // Strict equality holds for the same error object alone, so the second call was answered from
    // memory and started no worker.
    assert.equal(await failure(), first);
  });
}

test("the 16 most recently used PDFs are not read again", async () => {
  // No two threads of a process share a number, so an equal text means that the PDF wasn't read
  // again. The count of 1 keeps the limit on remembered characters out of play.
  const workerFile = replying("{ extraction: { charCount: 1, text: String(threadId) } }");
  const { extractPdfText } = createPdfReader({ workerFile });
  const readerOf = async (number: number) => (await extractPdfText(Uint8Array.of(number))).text;
  // Both requests for 0 miss the memory at first. The second one looks again when its turn in the
  // queue comes, and finds what the first has stored.
  const [zero, zeroAgain, one] = await Promise.all([0, 0, 1].map(readerOf));
  assert.equal(zeroAgain, zero);
  // Using 0 again puts it behind 1 in the order of dropping. The 15 PDFs that follow make 17 with
  // these two, one too many, and 1 goes.
  await readerOf(0);
  for (let number = 2; number <= 16; number++) await readerOf(number);
  assert.equal(await readerOf(0), zero);
  assert.notEqual(await readerOf(1), one);
});

test("a library or a worker that does not load is told apart, and tried again", async () => {
  // The first worker reports that the library can't be imported. The second has no file, which the
  // host learns from the worker's error event and not when it starts the thread.
  for (const workerFile of [
    replying('{ failure: "no module", engineUnavailable: true }'),
    new URL("missing.ts", import.meta.url),
  ]) {
    const { extractPdfText } = createPdfReader({ workerFile });
    const failure = () => extractPdfText(Buffer.from("pdf")).catch((error) => error);
    const first = await failure();
    assert.ok(first instanceof PdfEngineUnavailableError);
    // A different error object shows that the second call tried again. Such a failure isn't
    // remembered, because it says nothing about the PDF and may be gone by the next call.
    assert.notEqual(await failure(), first);
  }
});
