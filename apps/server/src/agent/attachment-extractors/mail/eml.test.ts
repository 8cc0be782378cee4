/*
 * Runs small handwritten mails through `readEmlMessage` and compares headers, body and attachment
 * names. `read` turns text into the bytes of a mail, while `multipart` and `alternative` wrap
 * parts in a boundary and can be nested. The table of bodies covers encodings, the choice between
 * plain text and HTML, and the limits on depth and number of parts. The last tests call `htmlText`
 * with `tidy` directly, then feed the reader very long runs of broken syntax.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { readEmlMessage } from "./eml.ts";
import { htmlText } from "./html-text.ts";
import { tidy } from "./mail-text.ts";

/**
 * Gives each line the CRLF ending of mail and encodes the text as UTF-8, so a letter such as "å"
 * arrives as raw bytes.
 */
const read = (text: string, maxBodyChars?: number) =>
  readEmlMessage(Buffer.from(text.replaceAll("\n", "\r\n")), maxBodyChars);

/**
 * The header is folded, a blank follows each opening delimiter, and text stands before the first
 * part and after the last. The reader has to accept the first two and leave that text out of the
 * body.
 */
const multipart = (boundary: string, ...parts: string[]) =>
  `Content-Type: multipart/mixed;\n boundary="${boundary}"\n\npreamble\n${parts.map((part) => `--${boundary} \n${part}\n`).join("")}--${boundary}--\n\nepilogue`;

/**
 * `replace` changes only the first match, which is the outer header, so nested parts keep their
 * own type.
 */
const alternative = (...parts: string[]) =>
  multipart("b", ...parts).replace("multipart/mixed", "multipart/alternative");

test("headers are unfolded and decoded, and the first of a name counts", () => {
  // White space between two encoded words is dropped, so the blank in "Hallå världen" has to come
  // from the second word's own data.
  const mail = read(`Subject: =?utf-8?Q?Hall=C3=A5?=
 =?ISO-8859-1?b?IHbkcmxkZW4=?= voilà
subject: second
From: "Lind, Åsa" <asa@example.org>
To: ${Array.from({ length: 60 }, (_, at) => `${at}@x.se`).join(",\n\t")}
Date: Tue, 10 May 2005 11:26:39 -0600

Subject: body`);
  assert.equal(mail.subject, "Hallå världen voilà");
  assert.equal(mail.from, "Lind, Åsa <asa@example.org>");
  // Of 60 addresses 50 are kept, so index 49 is the last real one and the note counts the other
  // 10.
  assert.deepEqual(mail.to.slice(49), ["49@x.se", "and 10 more"]);
  assert.equal(mail.date, "Tue, 10 May 2005 11:26:39 -0600");
  assert.equal(read("\ufeff\nSubject: late\n\nbody").subject, "late");
  // These bytes are not valid UTF-8 and no charset is named, so windows-1252 is used. The lines
  // also end in a bare LF here.
  const unnamed = readEmlMessage(Buffer.from("Subject: Grüße\n\n5 Stück", "latin1"));
  assert.deepEqual([unnamed.subject, unnamed.body], ["Grüße", "5 Stück"]);
  assert.throws(() => read("To: a@x.se\n\nSubject: no"), { message: "Not an email message." });
});

const HTML = "Content-Type: text/html\n\n<p>rich</p>";

// The long link shows why links are not counted when forms are compared. Without it the plain text
// has 24 characters and the HTML 143, more than twice as many, so the HTML wins; with it the plain
// text would have 342 and win. The message itself counts as the first of 200 parts, which leaves
// 199 of the 300. In the nested mail, "6" lies at depth 6, and the parts inside the seventh
// boundary are skipped.
for (const [what, content, body] of [
  ["base64 over lines", "Content-Transfer-Encoding: BASE64\n\nw6Vz\nYQ==", "åsa"],
  [
    "quoted-printable in Latin-1",
    "Content-Type: text/plain; charset=iso-8859-1\nContent-Transfer-Encoding: quoted-printable\n\n=E5=\nsa =80",
    "åsa €",
  ],
  ["an unknown charset", 'Content-Type: text/plain; charset="none"\n\nåsa', "åsa"],
  ["the plain one of two forms", alternative("A: b\n\nplain", HTML), "plain"],
  ["HTML after a blank plain part", alternative("A: b\n\n ", HTML), "rich"],
  [
    "HTML that says much more than the plain part",
    alternative(
      `\nTo view this, use HTML: https://shop.test/${"a".repeat(300)}`,
      HTML.replace("rich", "The rent rises. ".repeat(9)),
    ),
    "The rent rises. ".repeat(9).trim(),
  ],
  [
    "an invitation without a plain part",
    alternative(HTML, "Content-Type: text/calendar\n\nBEGIN:VEVENT"),
    "rich\n\nBEGIN:VEVENT",
  ],
  [
    "HTML whose head has no end",
    "Content-Type: text/html\n\n<head><title/><xml>9</xml><title>no</title><p>yes",
    "yes",
  ],
  ["a boundary with blanks before it", multipart("b", "\nhi").replace('="b"', " = b"), "hi"],
  ["HTML above the plain lines of a mailing list", multipart("b", HTML, "\nlist"), "rich\n\nlist"],
  ["a part without headers", multipart("b", "\nfirst\n\nsecond"), "first\n\nsecond"],
  [
    "an inner boundary that begins with the outer one",
    multipart("b", multipart("b_alt", "\nsee --b here"), "\nafter"),
    "see --b here\n\nafter",
  ],
  [
    "parts down to the sixth level",
    [7, 6, 5, 4, 3, 2, 1].reduce((inner, n) => multipart(`b${n}`, `\n${n}`, inner), "\n8"),
    "1\n\n2\n\n3\n\n4\n\n5\n\n6",
  ],
  ["200 parts", multipart("b", ...Array(300).fill("\nx")), Array(199).fill("x").join("\n\n")],
] as const) {
  test(`the body is read from ${what}`, () => {
    // The content follows the subject directly, so its first lines are still headers of the mail.
    assert.equal(read(`Subject: s\n${content}`).body, body);
  });
}

test("attachments are named and never read, and a long body is cut", () => {
  // Four parts count as attachments for different reasons: a file name despite "inline", an
  // extended file name, a type other than text, and a forwarded mail, which is named by its own
  // subject. If one were read, "secret" would show up in the body.
  const content = multipart(
    "b",
    "\nhello",
    "Content-Disposition: inline; filename=voilà.txt\n\nsecret",
    "Content-Disposition: attachment; filename*=UTF-8''%C3%A5r.pdf\n\nsecret",
    'Content-Type: image/png; name="=?utf-8?Q?=C3=A5.png?="\n\nsecret',
    "Content-Type: message/rfc822\n\nSubject: Offer\n\nsecret",
  );
  const { attachments, body, bodyCut } = read(`Date: today\n${content}`, 4);
  assert.deepEqual(attachments, ["voilà.txt", "år.pdf", "å.png", "Offer"]);
  assert.deepEqual([body, bodyCut], ["hell", true]);
  assert.equal(read(`Date: today\n${content}`).body, "hello");
  const pictures = multipart("b", ...Array(60).fill("Content-Type: image/png\n\n"));
  assert.equal(read(`Date: today\n${pictures}`).attachments.at(-1), "and 10 more");
});

test("HTML shows what a mail program would", () => {
  // Entities are decoded once and after the tags are gone, so `&amp;lt;` ends as `&lt;` and an
  // unknown `&foo;` stays. Cells without end tags still get their tabs, and the unclosed script
  // hides everything after it.
  const html = `<HEAD><title>no</title><style>no</style type="text/css"></head ><!-- <p>9</p> --><!--[if !mso]><!--><header>Hi</header> <BR/>1 < 2&nbsp;&sect;&#x1F600;&foo;&amp;lt;</p></div></li><td><s>2</s></td><td>50<sup>99</sup></td></tr><TR><TD>A<TD><b>5</b><TD>6<TR><TD>B<li><strong>end<script>rest`;
  assert.equal(tidy(htmlText(html)), "Hi\n1 < 2 §😀&foo;&lt;\n\n~~2~~\t50^99\nA\t5\t6\nB\nend");
});

// A pattern that went back over its text would need many minutes for each of these.
test("megabytes of unfinished syntax are read to their end", () => {
  for (const piece of [" ", ";name*=", "=?a?q?", '",', "<style ", "<br", "<!--", "\n--", "\n "]) {
    const run = piece.repeat(400_000);
    // The run stands in a header, a parameter and the body. The longest pieces have 7 characters,
    // about 8.4 million in all, which stays below the size limit, so the patterns really run.
    const mail = read(`Subject: s\nTo: ${run}\nContent-Type: text/html;${run}\n\n${run}x`);
    assert.equal(mail.subject, "s");
  }
});
