/*
 * Builds small archives in memory and checks what `readZipListing` lists, which texts it takes
 * along, and with which message it refuses an archive.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { makeZip } from "@ombrelay/foundation/zip/testing/make-zip";
import { isZip, readZipListing } from "./zip-listing.ts";

// The sizes are the declared ones: "liar.txt" counts as 4 though it unpacks to 70,000, so the sum
// is 70,000 + 5 × 4 = 70,020. In the last name the byte 0x84 is a DOS "ä", and the line break
// becomes "_".
test("every entry is listed, and only sound small text is read", () => {
  const zip = makeZip([
    { name: "docs/" },
    { name: "__MACOSX/._a.txt", data: "metadata" },
    { name: "link.txt", data: "/etc", mode: 0o120777 },
    { name: "locked.txt", data: "1234", flags: 1 },
    { name: "large.txt", data: "x".repeat(70_000), method: 8 },
    { name: "liar.txt", data: "x".repeat(70_000), method: 8, size: 4 },
    { name: "binary.txt", data: "\x01\x02ab" },
    { name: Buffer.from([0x84, 0x0a, ...Buffer.from(".MD")]), data: "\ufeffa", method: 8 },
  ]);
  const file = (name: string, size = 4) => ({ name, size, kind: "file", encrypted: false });
  assert.deepEqual(readZipListing(zip), {
    entries: [
      { ...file("docs/", 0), kind: "folder" },
      { ...file("link.txt"), kind: "link" },
      { ...file("locked.txt"), encrypted: true },
      file("large.txt", 70_000),
      file("liar.txt"),
      file("binary.txt"),
      file("ä_.MD"),
    ],
    unpackedBytes: 70_020,
    texts: [{ name: "ä_.MD", text: "a", cut: false }],
  });
  // An archive without entries still counts as a zip, but the two letters "PK" alone don't.
  assert.deepEqual([zip, makeZip([]), Buffer.from("PK")].map(isZip), [true, true, false]);
});

// After two texts of 5,000, "b.txt" gets the 2,000 left, and "c.txt" is left out.
test("a SKILL.md comes first, and the texts share 12,000 characters", () => {
  const data = "x".repeat(5000);
  const zip = makeZip(["a.txt", "b.txt", "c.txt", "s/SKILL.md"].map((name) => ({ name, data })));
  assert.deepEqual(
    readZipListing(zip).texts.map(({ name, text, cut }) => [name, text.length, cut]),
    [
      ["s/SKILL.md", 5000, false],
      ["a.txt", 5000, false],
      ["b.txt", 2000, true],
    ],
  );
});

/**
 * The end record is the last 22 bytes when the archive has no comment. Offset 10 holds the number
 * of entries, 12 the directory's size.
 */
function withEndField(offset: number, value: number): Buffer {
  const zip = makeZip([{ name: "a" }]);
  zip.writeUInt16LE(value, zip.length - 22 + offset);
  return zip;
}

// The first buffer is no zip either, so its message shows that the size is checked first.
for (const [zip, message] of [
  [Buffer.alloc(32 * 1024 * 1024 + 1), "It is larger than can be read."],
  [Buffer.concat([makeZip([]), Buffer.of(0)]), "It is not a zip archive that can be read."],
  [withEndField(10, 0xffff), "It is a ZIP64 archive, which is not read here."],
  [withEndField(12, 999), "Its directory points past its end."],
  [withEndField(10, 2), "Its directory is damaged."],
] as const) {
  test(`a listing fails: ${message}`, () => assert.throws(() => readZipListing(zip), { message }));
}
