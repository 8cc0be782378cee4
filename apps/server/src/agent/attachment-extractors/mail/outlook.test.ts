/*
 * Builds Outlook files in memory with `makeOutlookFile` and checks what `readOutlookMessage` makes
 * of them. The first tests set properties by their hexadecimal ids and show which one is used when
 * several could give a value. The later ones overwrite single words of a finished file through
 * `changed`, to reach loops, broken chains and wrong sizes in the container below the message.
 * Damage that would give wrong text or endless work must end in an error with a fixed message.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { DIRECTORY_OFFSET, fixed, makeOutlookFile, texts } from "../testing/make-outlook-file.ts";
import { readOutlookMessage } from "./outlook.ts";

/**
 * A tag holds the property's id in its upper half and its type in the lower: 0x0c15 and 0x0003, a
 * long. The fixed values of a recipient start after 8 bytes, those of the message after 32.
 */
const recipient = (number: number, type: bigint, values: Record<string, string>) => ({
  [`__recip_version1.0_#${String(number).padStart(8, "0")}`]: {
    ...texts(values),
    ...fixed(8, [0x0c150003, type]),
  },
});

test("a message gives its people, date, attachments and text", () => {
  // Many values here must be passed over. The sender's "/o=" entry is no mail address although it
  // contains "@", the first date is zero, and the first attachment's long name is blank. Recipient
  // 1 is added before recipient 0, yet the result follows their numbers. No recipient is a Cc, so
  // those names come from the display text, and the one of type 3 is not listed.
  const file = makeOutlookFile({
    ...texts({
      "0037": "The\r\n lease\0",
      "0C1A": "Åsa",
      "0C1F": "/o=Garden/cn=asa@home",
      "0065": "asa@example.org",
      "0E03": "Bo; Cy",
      "1000": "\r\nHello  \r\n\r\n\r\n\r\nBye",
    }),
    ...fixed(32, [0x00390040, 0n], [0x0e060040, 133_590_258_000_000_000n]),
    ...recipient(1, 1n, { "3001": "Anna", "3003": "/o=Garden" }),
    ...recipient(0, 1n, { "3001": "eva@x.se", "39FE": "eva@x.se" }),
    ...recipient(2, 3n, { "3001": "Blind copy" }),
    "__attach_version1.0_#00000000": texts({ "3707": " ", "3704": "PLAN.PDF" }),
    "__attach_version1.0_#00000001": {},
  });
  // The limit of 9 applies after the clean-up: "Hello", two line breaks and "By".
  assert.deepEqual(readOutlookMessage(file, 9), {
    subject: "The lease",
    from: "Åsa <asa@example.org>",
    to: ["eva@x.se", "Anna"],
    cc: ["Bo", "Cy"],
    date: "2024-05-01T08:30:00.000Z",
    attachments: ["PLAN.PDF", "attachment"],
    body: "Hello\n\nBy",
    bodyCut: true,
    textOnlyFormatted: false,
  });
});

test("8-bit text is read in the message's code page, or in windows-1252", () => {
  // The same two bytes are one letter in UTF-8 and two in a Windows code page. "windows-932" is no
  // label that `TextDecoder` knows, so that case falls back to windows-1252.
  const subjectIn = (codepage: bigint) =>
    readOutlookMessage(
      makeOutlookFile({
        "__substg1.0_0037001E": Buffer.from([0xc3, 0xa5]),
        ...fixed(32, [0x3ffd0003, codepage]),
      }),
    ).subject;
  assert.deepEqual([65001n, 1251n, 932n, 0n].map(subjectIn), ["å", "ГҐ", "Ã¥", "Ã¥"]);
});

test("without plain text the HTML is read, and RTF alone is only noted", () => {
  const rtf = { "__substg1.0_10090102": Buffer.from("rtf") };
  // The plain text is present but empty, and must count as missing for the HTML to be used.
  const html = { "__substg1.0_10130102": Buffer.from("<p>år</p>"), ...texts({ "1000": "" }) };
  const cyrillic = {
    "__substg1.0_10130102": Buffer.from([0xe4, 0xe0]),
    ...fixed(32, [0x3fde0003, 1251n]),
  };
  const [withHtml, without, inItsCodepage] = [{ ...rtf, ...html }, rtf, cyrillic].map((root) =>
    readOutlookMessage(makeOutlookFile(root)),
  );
  assert.deepEqual([withHtml?.body, withHtml?.textOnlyFormatted], ["år", false]);
  assert.equal(inItsCodepage?.body, "да");
  assert.deepEqual([without?.body, without?.textOnlyFormatted], ["", true]);
});

/** A message whose entry 1 is its subject and whose last sector is its table, with words overwritten. */
function changed(...words: [offset: number, value: number][]): Buffer {
  const file = makeOutlookFile(texts({ "0037": "Subject" }));
  for (const [offset, value] of words) {
    file.writeUInt32LE(value, offset < 0 ? file.length + offset : offset);
  }
  return file;
}
const SUBJECT_ENTRY = DIRECTORY_OFFSET + 128;

test("a directory that loops is walked once", () => {
  // Entry 1 becomes its own left sibling; `siblingsFrom` has already noted its id and skips it.
  assert.equal(readOutlookMessage(changed([SUBJECT_ENTRY + 0x44, 1])).subject, "Subject");
});

// Offsets below 512 lie in the file header, negative ones in the last sector. The subject fits in
// one small sector of 64 bytes, so a size of 65 is the first that is too long. The last row writes
// four bytes at 0x40, which also clears the type at 0x42, so entry 0 is no longer a root.
for (const [file, message] of [
  [Buffer.alloc(600), "It is not an Outlook message file."],
  [changed([0x1e, 10]), "Its layout is not one that can be read."],
  [changed().subarray(0, 512), "It ends before its first sector."],
  [changed([0x4c, 99]), "It points past its own end."],
  [changed([0x4c, 0xffffffff]), "A chain runs past its table."],
  [changed([-512, 0]), "A chain of its sectors is broken."],
  [changed([0x44, 3], [-4, 3]), "Its sector table loops."],
  [changed([SUBJECT_ENTRY + 0x78, 65]), "A stream is shorter than it says."],
  [changed([DIRECTORY_OFFSET + 0x40, 0]), "It has no root directory."],
] as const) {
  test(`a damaged file is refused: ${message}`, () => {
    assert.throws(() => readOutlookMessage(file), { message });
  });
}

test("many storages that share one large stream are refused, not read one by one", () => {
  const count = 100;
  const storages = Array.from({ length: count }, (_, at) => [`__attach_version1.0_#${at}`, {}]);
  const file = makeOutlookFile({
    ...texts({ "3707": "x".repeat(50_000) }),
    ...Object.fromEntries(storages),
  });
  // Entry 0 is the root and 1 the shared stream, so the storages start at 2. Each gets that stream
  // as its child. Its 50,000 characters take 100,000 bytes, so 100 reads would come to 10 MB, far
  // beyond eight times the file's size.
  for (let id = 2; id < 2 + count; id++) file.writeUInt32LE(1, DIRECTORY_OFFSET + id * 128 + 0x4c);
  assert.throws(() => readOutlookMessage(file), { message: "Its streams overlap." });
});
