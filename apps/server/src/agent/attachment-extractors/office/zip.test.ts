/*
 * Builds small zips in memory, some of them damaged, and reads their parts through
 * `openOfficePackage`. The first tests hold what must stay readable. The table at the end pairs
 * each refused zip with its exact error, under smaller limits than the default, so that little
 * data reaches them.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { makeZip, type TestEntry } from "@ombrelay/foundation/zip/testing/make-zip";
import { openOfficePackage } from "./package.ts";

const MIB = 1024 * 1024;
const part = (changes: Partial<TestEntry> = {}) => ({ name: "a.xml", data: "<a/>", ...changes });
/**
 * The name comes last, so that no `entry` can give two parts the same one.
 */
const many = (count: number, entry: Partial<TestEntry>) =>
  Array.from({ length: count }, (_, at) => part({ ...entry, name: `${at}.xml` }));

/** A sound zip with 16 bits overwritten; a negative offset counts from the end. */
function changed(offset: number, value: number): Buffer {
  const zip = makeZip([part()]);
  // The end record is the last 22 bytes, so -18 is its disk number and -6 the directory's offset.
  // From the start, 22 is the local uncompressed size and 30 the name.
  zip.writeUInt16LE(value, offset < 0 ? zip.length + offset : offset);
  return zip;
}

test("streamed entries are read, and others are not judged by their size and method", () => {
  // It is never read, so neither its method nor its size is checked.
  const picture = { name: "media/big.png", data: "x", method: 12, size: 100 * MIB };
  const records = { name: "records.xml", data: " ".repeat(MIB), method: 8 };
  const file = openOfficePackage(makeZip([picture, records, part({ method: 8, flags: 8 })]));
  assert.deepEqual([file.read("a.xml"), file.read("missing.xml")], ["<a/>", ""]);
});

test("a file to which a web server added a line feed is read", () => {
  const sent = Buffer.concat([makeZip([part()]), Buffer.from("\n")]);
  assert.equal(openOfficePackage(sent).read("a.xml"), "<a/>");
});

test("the text of a long report is read, at four megabytes", () => {
  // This is twice the part limit of the table below, so it needs the default limits.
  const data = "<a/>".repeat(MIB);
  assert.equal(openOfficePackage(makeZip([part({ data })])).read("a.xml").length, data.length);
});

test("a form with an empty table is read, which is packed to less than a hundredth", () => {
  // These are 160,000 bytes, so the packed form must stay below 1,600.
  const data = "<w:tr><w:tc><w:p/></w:tc></w:tr>".repeat(5000);
  const form = makeZip([part({ data, method: 8 })]);
  assert.ok(form.length < data.length / 100);
  assert.equal(openOfficePackage(form).read("a.xml"), data);
});

// Five parts of 2 MiB fill the total of 10 MiB exactly, and the sixth exceeds it. 0x2e62 is
// written low byte first, as "b.", which turns the local name into "b.xml".
for (const [what, zip, message] of [
  ["not a zip", Buffer.from("text"), "ZIP end-of-central-directory not found."],
  ["too large", Buffer.alloc(12 * MIB + 1), "ZIP input exceeds compressed byte limit."],
  ["on two disks", changed(-18, 1), "Multi-disk ZIP archives are not supported."],
  ["of ZIP64", makeZip([part({ size: 0xffffffff })]), "ZIP64 archives are not supported."],
  ["of many entries", makeZip(many(1025, {})), "ZIP entry count 1025 exceeds limit 1024."],
  ["with a lost directory", changed(-6, 9999), "ZIP central directory is out of bounds."],
  ["encrypted", makeZip([part({ name: "a.png", flags: 1 })]), "ZIP entry a.png is encrypted."],
  [
    "of another method",
    makeZip([part({ method: 12 })]),
    "ZIP entry a.xml uses unsupported compression method 12.",
  ],
  [
    "with a large part",
    makeZip([part({ size: 2 * MIB + 1 })]),
    "ZIP entry a.xml exceeds per-entry uncompressed limit.",
  ],
  [
    "a bomb that hides its size",
    makeZip([part({ data: " ".repeat(MIB), method: 8, size: 10 })]),
    "ZIP entry a.xml inflates past its declared size.",
  ],
  [
    "with large parts in all",
    makeZip([...many(5, { data: "x".repeat(2 * MIB) }), part()]),
    "ZIP archive exceeds total uncompressed limit.",
  ],
  [
    "shorter than declared",
    makeZip([part({ size: 5 })]),
    "ZIP uncompressed size mismatch for a.xml.",
  ],
  ["with another local size", changed(22, 9), "ZIP size mismatch for a.xml."],
  ["with another local name", changed(30, 0x2e62), "ZIP local header name mismatch for a.xml."],
] as const) {
  test(`a file that is ${what} is refused`, () => {
    const readAll = () => {
      // Opened within the function, since some of these zips are refused before any part is read.
      const file = openOfficePackage(zip, { entryBytes: 2 * MIB, totalBytes: 10 * MIB });
      // `read` is passed without its object, so it must work without `this`.
      file.names.forEach(file.read);
    };
    assert.throws(readAll, { message });
  });
}
