// The files that a published folder's pages refer to and that don't go up with it. On the member's computer
// the page finds them, so nobody notices that colleagues see it without its pictures.
import { unescape as decoded } from "node:querystring";
import { addressesOf, filesNamedIn, isFileBeside, valuesOf } from "./addresses.ts";
import { listedFiles } from "./page-notes.ts";
import { readPages } from "./read-page.ts";

type Written = { kind: string; path: string; text: string };

/** The paths are those below the folder; `published` are all that go up. */
export function missingFilesNote(
  written: readonly Written[],
  published: readonly string[],
): string | undefined {
  const there = new Set(published);
  const missing = written.flatMap(({ kind, path, text }) =>
    addressesIn(kind, text).filter((address) => {
      const file = isFileBeside(address) ? fileAt(address, path) : undefined;
      return file !== undefined && !there.has(file);
    }),
  );
  if (missing.length === 0) return undefined;
  missing.sort((a, b) => harmOf(b) - harmOf(a));
  return `The page refers to files that aren't published with it (${listedFiles(missing)}), so nobody else sees them: put each into the folder, in a type that can be published, and write its name with the same capitals.`;
}

/** The note names only a few: first what breaks the page, and last what the browser has a fallback for. */
function harmOf(address: string): number {
  if (/\.(?:css|m?js)\b/i.test(address)) return 2;
  return /\.(?:ico|eot|otf|ttf|woff2?)\b/i.test(address) ? 0 : 1;
}

function addressesIn(kind: string, text: string): string[] {
  if (kind === "css") return filesNamedIn(text);
  if (kind !== "html") return [];
  const { tags, styles } = readPages({ pages: [text], scripts: [] });
  if (tags.some((tag) => tag.name === "base" && valuesOf(tag, "href").length > 0)) return [];
  return [...tags.flatMap(addressesOf), ...styles.flatMap(filesNamedIn)];
}

const FOLDER = "/folder/";

/** Undefined for what names no file, such as a subfolder. One outside the folder is none of its files. */
function fileAt(address: string, page: string): string | undefined {
  const base = `http://page${FOLDER}${page.split("/").map(encodeURIComponent).join("/")}`;
  const path = URL.parse(address, base)?.pathname;
  if (!path || !/\.\w{2,5}$/.test(path)) return undefined;
  return path.startsWith(FOLDER) ? decoded(path.slice(FOLDER.length)).normalize("NFC") : "";
}
