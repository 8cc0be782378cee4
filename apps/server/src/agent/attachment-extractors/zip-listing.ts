// What an attached zip archive holds, read from its directory. Nothing is unpacked or written.
import { posix } from "node:path";
import { bufferOf } from "@ombrelay/foundation/values/bytes";
import { looksLikeText } from "@ombrelay/foundation/values/text-in-utf8";
import {
  fileTypeOf,
  findEndOfCentralDirectory,
  isZip64EndRecord,
  readDirectory,
  ZIP_DEFLATE,
  ZIP_END_OF_CENTRAL_DIRECTORY,
  ZIP_FLAG_ENCRYPTED,
  ZIP_LOCAL_FILE_HEADER,
  ZIP_STORED,
  type ZipHeader,
} from "@ombrelay/foundation/zip/directory";
import { inflateCapped, readLocalEntry } from "@ombrelay/foundation/zip/entry-data";
import { entryName } from "@ombrelay/foundation/zip/names";

/**
 * Checked before the directory is searched, so a larger archive costs no parsing. An archive of
 * exactly 33,554,432 bytes still passes.
 */
export const MAX_ZIP_BYTES = 32 * 1024 * 1024;
/**
 * One budget shared by all the texts of an archive, counted in the units of a JavaScript string
 * and not in bytes.
 */
export const MAX_ZIP_TEXT_CHARS = 12_000;
const MAX_TEXT_ENTRIES = 3;
const MAX_TEXT_ENTRY_BYTES = 64 * 1024;
/** Entries that turn out not to be text take no place, and an archive can list 65,000 of them. */
const MAX_TEXT_CANDIDATES = 200;
const MAX_NAME_CHARS = 300;
const TEXT_EXTENSIONS =
  /^\.(?:md|markdown|txt|csv|tsv|json|ya?ml|xml|html?|toml|ini|log|eml|py|js|ts|sh|sql)$/i;

type ListedEntry = {
  name: string;
  /** As the archive declares it. */
  size: number;
  kind: "file" | "folder" | "link";
  encrypted: boolean;
};

export type ZipListing = {
  entries: ListedEntry[];
  unpackedBytes: number;
  /** A few small text entries, a SKILL.md first. */
  texts: { name: string; text: string; cut: boolean }[];
};

/**
 * Keeps the cleaned-up entry beside its raw header: the filters go by the entry, while finding and
 * unpacking the data needs the header.
 */
type Found = { entry: ListedEntry; header: ZipHeader };

/**
 * An archive without entries starts with its end record, hence the second signature. The length is
 * tested first because `readUInt32LE` throws on fewer than four bytes.
 */
export const isZip = (bytes: Uint8Array): boolean =>
  bytes.length >= 4 &&
  [ZIP_LOCAL_FILE_HEADER, ZIP_END_OF_CENTRAL_DIRECTORY].includes(bufferOf(bytes).readUInt32LE());

/** Throws a sentence about the archive when its directory cannot be read. */
export function readZipListing(bytes: Uint8Array): ZipListing {
  const zip = bufferOf(bytes);
  const found = headersOf(zip)
    .map((header) => ({ entry: listedEntry(header), header }))
    // A Mac's Compress adds a twin of metadata for each file.
    .filter(({ entry }) => !entry.name.startsWith("__MACOSX/"));
  const entries = found.map(({ entry }) => entry);
  // A sum of declared sizes, as nothing is unpacked to measure it.
  const unpackedBytes = entries.reduce((sum, entry) => sum + entry.size, 0);
  return { entries, unpackedBytes, texts: textsOf(zip, found) };
}

function headersOf(zip: Buffer): ZipHeader[] {
  if (zip.length > MAX_ZIP_BYTES) throw new Error("It is larger than can be read.");
  const end = findEndOfCentralDirectory(zip, { endsFile: true });
  if (!end) throw new Error("It is not a zip archive that can be read.");
  if (isZip64EndRecord(end)) throw new Error("It is a ZIP64 archive, which is not read here.");
  const directoryEnd = end.directoryOffset + end.directorySize;
  // The directory has to end at or before its end record. With an offset of 1000, a size of 200
  // and the end record at 1100, 1200 > 1100 and the archive is refused.
  if (directoryEnd > end.offset) throw new Error("Its directory points past its end.");
  try {
    // The spread runs the whole iteration inside the `try`, so an error raised at a later header
    // is also reported as a damaged directory.
    return [...readDirectory(zip, end, directoryEnd)];
  } catch (cause) {
    throw new Error("Its directory is damaged.", { cause });
  }
}

function listedEntry(header: ZipHeader): ListedEntry {
  // The kind is told from this full name. The listed one is cut to 300 characters and could lose
  // the final slash that marks a folder.
  const name = entryName(header.nameBytes, header.flags);
  const fileKind = fileTypeOf(header) === "link" ? "link" : "file";
  return {
    name: name.slice(0, MAX_NAME_CHARS).replace(/[\x00-\x1f\x7f]/g, "_"),
    size: header.uncompressedSize,
    kind: name.endsWith("/") ? "folder" : fileKind,
    encrypted: Boolean(header.flags & ZIP_FLAG_ENCRYPTED),
  };
}

function textsOf(zip: Buffer, found: Found[]): ZipListing["texts"] {
  const readable = found.filter(isReadable);
  const isSkill = ({ entry }: Found) => posix.basename(entry.name).toLowerCase() === "skill.md";
  const isText = ({ entry }: Found) => TEXT_EXTENSIONS.test(posix.extname(entry.name));
  // A SKILL.md passes both filters, but the set keeps it once, at its earlier place, which puts
  // skills before other texts.
  const candidates = new Set([...readable.filter(isSkill), ...readable.filter(isText)]);
  const texts: ZipListing["texts"] = [];
  let charsLeft = MAX_ZIP_TEXT_CHARS;
  for (const { entry, header } of candidates.values().take(MAX_TEXT_CANDIDATES)) {
    // Only accepted texts count towards the three, so skipped candidates use up nothing but the
    // limit on candidates.
    if (texts.length === MAX_TEXT_ENTRIES || charsLeft === 0) break;
    const data = entryData(zip, header);
    if (!data || !looksLikeText(data)) continue;
    const whole = new TextDecoder().decode(data);
    // If the first text took 10,000 characters, a second of 5,000 gets the remaining 2,000 and is
    // marked as cut. The budget is then 0 and the loop ends.
    const text = whole.slice(0, charsLeft);
    texts.push({ name: entry.name, text, cut: text.length < whole.length });
    charsLeft -= text.length;
  }
  return texts;
}

const isReadable = ({ entry, header }: Found): boolean =>
  entry.kind === "file" &&
  !entry.encrypted &&
  (header.method === ZIP_STORED || header.method === ZIP_DEFLATE) &&
  entry.size <= MAX_TEXT_ENTRY_BYTES &&
  header.compressedSize <= 2 * MAX_TEXT_ENTRY_BYTES;

/** A damaged entry stays listed; only its text is not taken. */
function entryData(zip: Buffer, header: ZipHeader): Buffer | undefined {
  const { method, uncompressedSize } = header;
  const local = readLocalEntry(zip, header);
  // The directory and the entry's own header must agree on the method, or the data would be
  // unpacked in the wrong way.
  if (!local?.isWhole || local.method !== method) return undefined;
  try {
    // The declared size is the cap on inflating, and the result must then have exactly that
    // length. This keeps the limit checked in `isReadable` true of the real data too.
    const data = method === ZIP_STORED ? local.data : inflateCapped(local.data, uncompressedSize);
    return data?.length === uncompressedSize ? data : undefined;
  } catch {
    return undefined;
  }
}
