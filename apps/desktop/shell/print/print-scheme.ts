// The scheme through which a print's window loads the copy of the document's folder and the fonts.
import { isUtf8 } from "node:buffer";
import { lstat, readFile } from "node:fs/promises";
import { extname, join } from "node:path";
import { pathOnDisk } from "@ombrelay/foundation/files/look-up";
import { isOrLiesIn } from "@ombrelay/foundation/files/paths";
import type { CustomScheme } from "electron";
import { fileResponse, notFound, splitAddress } from "../previews/scheme-requests.ts";
import { isUndrawable } from "./copy-document.ts";
import { type FontDirs, PRINT_FONTS_CSS, printFontFile } from "./fonts.ts";
import type { REASONS, RefusedAddresses } from "./refusals.ts";

export const PRINT_SCHEME = "brivane-print";
/**
 * The handler below tests for the host `doc` on its own, so a new host must be written in both
 * places.
 */
export const DOC_ORIGIN = `${PRINT_SCHEME}://doc`;

/** `standard` makes the page's relative addresses resolve. */
export const PRINT_SCHEME_ENTRY: CustomScheme = {
  scheme: PRINT_SCHEME,
  privileges: { standard: true, secure: true },
};

/**
 * Goes with each served file, so a framed page is held to it too. What no line names, such as
 * audio, falls to `default-src` and is blocked.
 */
const DOCUMENT_POLICY = [
  "default-src 'none'",
  `img-src ${PRINT_SCHEME}: data:`,
  `style-src ${PRINT_SCHEME}: 'unsafe-inline'`,
  `font-src ${PRINT_SCHEME}: data:`,
  `frame-src ${PRINT_SCHEME}:`,
  "script-src 'none'",
  "object-src 'none'",
  "connect-src 'none'",
  "base-uri 'none'",
  "form-action 'none'",
].join("; ");

const TYPES: Record<string, string> = {
  ".html": "text/html",
  ".htm": "text/html",
  ".css": "text/css",
  ".svg": "image/svg+xml",
  ".png": "image/png",
  ".jpg": "image/jpeg",
  ".jpeg": "image/jpeg",
  ".gif": "image/gif",
  ".webp": "image/webp",
  ".woff2": "font/woff2",
  ".woff": "font/woff",
  ".ttf": "font/ttf",
  ".otf": "font/otf",
};

type Needs = { docDir: string; fontDirs: FontDirs; fontSheet: string; refused: RefusedAddresses };

/**
 * Checks an address as text, then as a path in the copy, and only then reads the disk. Each
 * refusal is noted in `refused` with its reason and answered as not found.
 */
export function createDocumentHandler({ docDir, fontDirs, fontSheet, refused }: Needs) {
  return async ({ url, method }: Pick<Request, "url" | "method">): Promise<Response> => {
    function refuse(reason: keyof typeof REASONS) {
      refused.add(url, reason);
      return notFound();
    }
    const address = splitAddress(PRINT_SCHEME, url);
    if (method !== "GET" || address?.host !== "doc") return refuse("outside");
    // Decoded before the checks, so that an encoded slash can't hide a step up: `a%2F..%2Fb.png`
    // becomes `a/../b.png`, whose parts hold `..`.
    const path = decoded(address.path);
    if (path === undefined) return refuse("invalid");
    const parts = path.split("/");
    // Windows takes a backslash as a separator, which the split at `/` would miss.
    if (parts.includes("..") || path.includes("\0") || path.includes("\\"))
      return refuse("outside");
    // Comes from memory, so a document's own file at this path would never be served.
    if (path === PRINT_FONTS_CSS) return served(path, fontSheet);

    if (isUndrawable(path)) return refuse("format");

    const inCopy = join(docDir, ...parts.filter(Boolean));
    // The second test turns away the folder itself: `/` leaves no parts, so `inCopy` equals
    // `docDir`.
    if (!isOrLiesIn(docDir, inCopy) || isOrLiesIn(inCopy, docDir)) return refuse("outside");
    const file = printFontFile(fontDirs, path) ?? (await pathOnDisk(inCopy));
    // A failed read counts as missing, but an empty file is still served, since a buffer without
    // bytes is truthy.
    const bytes = await readRegularFile(file).catch(() => {});
    return bytes ? served(path, bytes) : refuse("missing");
  };
}

function served(path: string, body: Uint8Array | string) {
  const type = TYPES[extname(path).toLowerCase()] ?? "application/octet-stream";
  // A file in another encoding states it itself, which a charset here would overrule.
  const isUtf8Text = type.startsWith("text/") && (typeof body === "string" || isUtf8(body));
  const contentType = isUtf8Text ? `${type}; charset=utf-8` : type;
  return fileResponse(body, contentType, { "content-security-policy": DOCUMENT_POLICY });
}

/**
 * `lstat` doesn't follow a link, so a link gives undefined, as a folder does.
 */
const readRegularFile = async (path: string) =>
  (await lstat(path)).isFile() ? readFile(path) : undefined;

function decoded(path: string): string | undefined {
  try {
    // A page may name "50% off.jpg" as it is, which browsers understand.
    return decodeURIComponent(path.replace(/%(?![\da-f]{2})/gi, "%25"));
  } catch {
    // `%ff` is a complete escape but no UTF-8, so decoding throws and the address is refused as
    // invalid.
    return undefined;
  }
}
