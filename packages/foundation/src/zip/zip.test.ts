/*
 * Builds small archives in memory with makeZip and reads them back through the directory, entry
 * data and name readers. Control runs from the end record to the central headers, and from each
 * header to its local entry. Some cases then alter a valid record or header, to show which check
 * catches it.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { deflateRawSync } from "node:zlib";
import { fileTypeOf, findEndOfCentralDirectory, readDirectory } from "./directory.ts";
import { inflateCapped, readLocalEntry } from "./entry-data.ts";
import { entryName, ZIP_FLAG_UTF8 } from "./names.ts";
import { makeZip } from "./testing/make-zip.ts";

/**
 * readDirectory is a generator and checks nothing until it is iterated, hence the spread here and
 * inside the throwing cases below.
 */
const headersOf = (zip: Buffer) => [...readDirectory(zip, findEndOfCentralDirectory(zip)!)];

test("entries are listed in order with their types, and their data is found", () => {
  const zip = makeZip([
    { name: "a.txt", data: "plain" },
    { name: "link", data: "a.txt", mode: 0o120777 },
    { name: "from-windows", data: "streamed", mode: 0o120777, host: 0, flags: 8 },
    { name: "pipe", mode: 0o010644 },
  ]);
  // The explicit host 0 makes the third entry's mode meaningless, so it is no link. Its local
  // sizes are zero because of flag 8, and its data is found by the central directory's size.
  assert.deepEqual(
    headersOf(zip).map((header) => [
      header.nameBytes.toString(),
      fileTypeOf(header),
      readLocalEntry(zip, header)?.data.toString(),
    ]),
    [
      ["a.txt", "none", "plain"],
      ["link", "link", "a.txt"],
      ["from-windows", "none", "streamed"],
      ["pipe", "other", ""],
    ],
  );
});

test("an end record inside a comment misleads only a reader that allows trailing bytes", () => {
  // The comment is a complete empty archive of 22 bytes plus 4 more. Searching backwards meets the
  // inner record first, but it ends 4 bytes before the file does, so endsFile passes over it.
  const zip = makeZip([{ name: "a" }], Buffer.concat([makeZip([]), Buffer.from("more")]));
  assert.equal(findEndOfCentralDirectory(zip, { endsFile: true })?.entryCount, 1);
  assert.equal(findEndOfCentralDirectory(zip)?.entryCount, 0);
  // One byte short of an end record: the loop never starts, so nothing is read out of range.
  assert.equal(findEndOfCentralDirectory(Buffer.alloc(21)), undefined);
});

test("offsets and lengths that lead outside the archive are not followed", () => {
  const zip = makeZip([{ name: "a", data: "text" }]);
  const end = findEndOfCentralDirectory(zip)!;
  const [header] = headersOf(zip);
  assert.throws(() => [...readDirectory(zip, { ...end, entryCount: 2 })], /Invalid ZIP central/);
  // The header takes 46 bytes and its name 1. With the limit one byte lower the fixed part still
  // fits, and only the name crosses it.
  assert.throws(() => [...readDirectory(zip, end, end.offset - 1)], /out of bounds/);
  assert.equal(readLocalEntry(zip, { ...header!, localOffset: zip.length - 4 }), undefined);
  assert.equal(readLocalEntry(zip, { ...header!, compressedSize: 9999 })?.isWhole, false);
});

test("inflation stops at its cap and reports damaged data", () => {
  const data = deflateRawSync(Buffer.alloc(100_000));
  assert.equal(inflateCapped(data, 100_000)?.length, 100_000);
  assert.equal(inflateCapped(data, 99_999), undefined);
  // A cap of 0 is raised to 1, which this output still passes.
  assert.equal(inflateCapped(data, 0), undefined);
  const half = data.subarray(0, data.length / 2);
  assert.throws(() => inflateCapped(half, 100_000), /unexpected end/);
  assert.ok(inflateCapped(half, 100_000, { allowUnfinished: true })!.length > 0);
});

test("a name is UTF-8 when flagged or valid, and code page 850 otherwise", () => {
  assert.equal(entryName(Buffer.from("år.txt"), 0), "år.txt");
  assert.equal(entryName(Buffer.from([0x84, 0x94, 0xff, 0x41, 0xfe]), 0), "äö A■");
  // The flag decides before validity is looked at, so a lone 0x84 becomes the replacement
  // character, not "ä".
  assert.equal(entryName(Buffer.from([0x84]), ZIP_FLAG_UTF8), "\ufffd");
});
