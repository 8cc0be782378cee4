// A file as the engine hands it over in a message: a name, a type and usually a `data:` address.
import { extname } from "node:path";
import { unescape as unescapeQuery } from "node:querystring";
import { nonBlank, textOf } from "@ombrelay/foundation/values/texts";
import { kindOf } from "../../agent/attachment-extractors/copies/kinds.ts";
import type { AttachedKind } from "../../agent/attachment-extractors/lines/file-line.ts";

/** The image types that models take, and the extension of each one's kept copy. */
export const IMAGE_EXTENSIONS: ReadonlyMap<string, string> = new Map([
  ["image/png", ".png"],
  ["image/jpeg", ".jpg"],
  ["image/gif", ".gif"],
  ["image/webp", ".webp"],
]);

export type FilePart = { name: string; mime: string; kind: AttachedKind; url: string };

/** Looks at no bytes, so "other" may still turn out to be text. */
export function readFilePart(part: Record<string, unknown>): FilePart {
  const name = nonBlank(part["filename"]) ?? "file";
  const url = textOf(part["url"]) ?? "";
  const type = nonBlank(part["mime"]) ?? /^data:([^,;]*)/i.exec(url)?.[1] ?? "";
  const [given = ""] = type.toLowerCase().split(";");
  const isClear = IMAGE_EXTENSIONS.has(given) || !SAYS_LITTLE.test(given);
  const mime = isClear ? given : (imageTypeByName(name) ?? given);
  return { name, mime, kind: kindByName(name, mime), url };
}

/** Programs also give pictures no type, a general one, or one of their own, such as "image/jpg". */
const SAYS_LITTLE = /^(?:|application\/octet-stream|image\/.+)$/;

function imageTypeByName(name: string): string | undefined {
  const extension = extname(name).toLowerCase().replace("jpeg", "jpg");
  return [...IMAGE_EXTENSIONS].find(([, one]) => one === extension)?.[0];
}

/**
 * The image type that the bytes begin as. Many pictures from the web are named "photo.jpg" and are a WebP
 * or PNG, and a model may refuse one whose type is wrong.
 */
export function imageTypeIn(bytes: Buffer): string | undefined {
  const head = bytes.toString("latin1", 0, 12);
  return IMAGE_HEADS.find(([begins]) => begins.test(head))?.[1];
}

const IMAGE_HEADS: [begins: RegExp, type: string][] = [
  [/^\x89PNG\r\n/, "image/png"],
  [/^\xff\xd8\xff/, "image/jpeg"],
  [/^GIF8[79]a/, "image/gif"],
  [/^RIFF.{4}WEBP/s, "image/webp"],
];

/** Whether it is a picture that no model reads, as phones, cameras and designers' programs make them. */
export const isUnreadPicture = ({ name, mime }: FilePart): boolean =>
  /^image\//.test(mime) ||
  /\.(?:hei[cf]|avif|tiff?|jxl|bmp|ps[db]|nef|nrw|cr[23w]|arw|dng|raf|orf|rw2)$/i.test(name);

function kindByName(name: string, mime: string): AttachedKind {
  const convertible = kindOf(name, mime);
  if (convertible) return convertible;
  if (IMAGE_EXTENSIONS.has(mime)) return "image";
  if (/\.(?:zip|skill)$/i.test(name) || mime === "application/zip") return "zip";
  return mime.startsWith("text/") ? "text" : "other";
}

/** Undefined for an address that holds no bytes. Such an address is never fetched. */
export function bytesOf({ url }: FilePart): Buffer | undefined {
  const head = /^data:[^,]*,/i.exec(url)?.[0];
  if (!head) return undefined;
  const data = url.slice(head.length);
  return /;base64,$/i.test(head) ? Buffer.from(data, "base64") : Buffer.from(unescapeQuery(data));
}
