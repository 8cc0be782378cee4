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

/** Whether it is a photo as many phones take them, which no model reads. */
export const isPhonePhoto = ({ name, mime }: FilePart): boolean =>
  /^image\/hei[cf]/.test(mime) || /\.hei[cf]$/i.test(name);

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
