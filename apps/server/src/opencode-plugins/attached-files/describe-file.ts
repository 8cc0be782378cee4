// Works out what a file's line says: keeps its bytes, and makes its text copy or lists its entries.
import { parse } from "node:path";
import { messageOf } from "@ombrelay/foundation/values/errors";
import { looksLikeText, textInUtf8 } from "@ombrelay/foundation/values/text-in-utf8";
import {
  reasonWithAdvice,
  unreadable,
} from "../../agent/attachment-extractors/copies/unreadable.ts";
import { findOrConvert } from "../../agent/attachment-extractors/find-or-convert.ts";
import type { AttachedFile } from "../../agent/attachment-extractors/lines/file-line.ts";
import { readZipListing } from "../../agent/attachment-extractors/zip-listing.ts";
import {
  bytesOf,
  type FilePart,
  IMAGE_EXTENSIONS,
  imageTypeIn,
  isUnreadPicture,
} from "./file-part.ts";
import { imageReferenceOf, keepCopy } from "./kept-copies.ts";

/**
 * The cut applies to the names alone: for 25 entries the listing holds the first 20 names and a
 * total of 25.
 */
const LISTED_ZIP_NAMES = 20;
const UNREAD_PICTURE =
  "only a JPEG, PNG, GIF or WebP image can be looked at. To learn what it shows, convert it with a program that this computer has and read the result, or ask the member to attach it as one of these";

export type Described = {
  file: AttachedFile;
  /** False when another try may give a better result. */
  isFinal: boolean;
};

type Place = { directory: string; chat: string };

/** Never throws: one bad file must not fail every later turn of its chat. */
export async function describeFile(named: FilePart, place: Place): Promise<Described> {
  const { name } = named;
  const bytes = bytesOf(named);
  // An address such as "data:," still gives a Buffer, which is truthy, so a file of 0 bytes goes
  // on and is kept. An address without bytes stops here for good, as another try would find the
  // same.
  if (!bytes) {
    const unreadable = "only its address was attached";
    return { file: { name, kind: named.kind, unreadable }, isFinal: true };
  }
  // The first bytes win over the name and the given type: a "photo.jpg" that begins as WebP
  // becomes image/webp. When they match no known image, the kind that the name or type gave
  // stands.
  const imageType = imageTypeIn(bytes);
  const part: FilePart = imageType ? { ...named, mime: imageType, kind: "image" } : named;
  const { kind } = part;
  const known = { name, kind, bytes: bytes.length };
  try {
    const imageReference = kind === "image" ? imageReferenceOf(bytes) : undefined;
    // An image is kept under its reference, so one picture sent under two names shares one copy in
    // the chat.
    const keptName = imageReference ? imageReference + IMAGE_EXTENSIONS.get(part.mime) : name;
    const copyPath = await keepCopy(place, keptName, bytes);
    // `content` is spread last because it may correct `kind`, as when a file of kind "other"
    // proves to be text. A result that doesn't mention `isFinal` counts as final.
    const { isFinal = true, ...content } = await contentOf(part, bytes, copyPath, place);
    return { file: { ...known, copyPath, imageReference, ...content }, isFinal };
  } catch (error) {
    console.error("[attached-files] could not keep an attached file:", error);
    return {
      file: { ...known, unreadable: "it could not be saved on this computer" },
      isFinal: false,
    };
  }
}

async function contentOf(
  part: FilePart,
  bytes: Buffer,
  original: string,
  place: Place,
): Promise<Partial<AttachedFile> & { isFinal?: boolean }> {
  const { name, mime, kind } = part;
  if (kind === "image") return {};
  if (kind === "zip") return listingOf(bytes);
  if (kind === "text" || kind === "other") {
    // A result here is the text converted to UTF-8, so "little.csv" in UTF-16 also gets "little
    // (UTF-8).csv". Without one, bytes that look like text need no second copy, since the kept
    // original can be read as it is.
    const text = textInUtf8(bytes);
    if (!text && looksLikeText(bytes)) return { kind: "text" };
    if (!text) {
      return {
        kind: "other",
        type: mime,
        ...(isUnreadPicture(part) && { unreadable: UNREAD_PICTURE }),
      };
    }
    const { name: stem, ext } = parse(name);
    const path = await keepCopy(place, `${stem} (UTF-8)${ext}`, text);
    return { kind: "text", textCopy: { path, pages: 0, estimated: false } };
  }
  const job = { original, name, mime, directory: place.directory };
  const copy = await findOrConvert(kind, job, bytes);
  // The worker ran out of time or memory, and would again at every step of the chat.
  if (!copy) return { unreadable: unreadable("unavailable", kind).reason };
  if (copy.status === "not_needed") return { kind: "text" };
  // Only "unavailable" leaves the door open: the caller then describes the file again at the next
  // step. Other codes are remembered with the file.
  if (copy.status === "unreadable") {
    return { unreadable: reasonWithAdvice(copy), isFinal: copy.code !== "unavailable" };
  }
  if (!("sheets" in copy)) return { textCopy: copy };
  return { textCopy: { path: copy.path, pages: 0, estimated: false }, sheets: copy.sheets };
}

/**
 * Catches its own failure, because in `describeFile` it would be reported as a file that could not
 * be saved, and be tried again at every step.
 */
function listingOf(bytes: Buffer): Partial<AttachedFile> {
  try {
    const { entries } = readZipListing(bytes);
    const names = entries.slice(0, LISTED_ZIP_NAMES).map(({ name }) => name);
    return { listing: { names, total: entries.length } };
  } catch (error) {
    // The listing fails with a sentence, and the line takes a phrase.
    return { unreadable: messageOf(error).replace(/^It/, "it").replace(/\.$/, "") };
  }
}
