// Where a path really leads, also when it doesn't exist yet: what is written through a dangling link
// lands at the link's target, so both are judged by the place where a write would land.
import { lstatSync, readlink, readlinkSync, realpath, realpathSync } from "node:fs";
import { readdir } from "node:fs/promises";
import { basename, dirname, isAbsolute, resolve, sep } from "node:path";
import { pathOnDisk } from "@ombrelay/foundation/files/look-up";
import { pathRulesOf } from "@ombrelay/foundation/files/paths";
import { createInsideCheck } from "./inside.ts";

/** The most links that are followed, which is the system's own limit. */
const MAX_LINKS = 40;

/** No program can open a longer path, even relative to a folder with a long path. */
const longestPath = (platform: NodeJS.Platform) => (platform === "win32" ? 32_767 : 8_192);

/** Where a path really is, or where it points when it is a broken link; neither when nothing is there. */
type Found = { real?: string; link?: string };

/**
 * The real path. A relative path is resolved from the folder; an absolute one is not normalised
 * first.
 */
export async function realPathOf(
  folder: string,
  path: string,
  look: (path: string) => Promise<Found> = lookUp,
): Promise<string> {
  const search = searchRealPath(folder, path);
  let step = search.next();
  while (!step.done) step = search.next(await look(step.value));
  return step.value;
}

/**
 * The synchronous form, which is much faster. Use it only for the app's own folders and the chat's
 * folder: any other path may be on an unresponsive network share, which must not block the process.
 */
export function realPathNow(
  folder: string,
  path: string,
  platform: NodeJS.Platform = process.platform,
  look = lookNow,
): string {
  const search = searchRealPath(folder, path, platform);
  let step = search.next();
  while (!step.done) step = search.next(look(step.value));
  return step.value;
}

async function lookUp(path: string): Promise<Found> {
  const found = await lookUpAsWritten(path);
  if (found.real !== undefined || found.link !== undefined) return found;
  const spelled = await pathOnDisk(path);
  return spelled === path ? found : lookUpAsWritten(spelled);
}

/** Uses the callback API, which is several times faster than `fs/promises`. */
const lookUpAsWritten = (path: string) =>
  new Promise<Found>((tell) => {
    realpath.native(path, (error, real) => {
      if (!error) tell({ real });
      // Whatever the error, the search continues with the link's target or the parent folder.
      else readlink(path, (error, link) => tell(error ? {} : { link }));
    });
  });

function lookNow(path: string): Found {
  try {
    // Checked first, since an exception for a missing file is far slower.
    if (!lstatSync(path, { throwIfNoEntry: false })) return {};
    return { real: realpathSync.native(path) };
  } catch {
    try {
      return { link: readlinkSync(path) };
    } catch {
      return {};
    }
  }
}

/** Looks at each path only once. Make one for each tool call. */
export function lookOnce<Found>(look: (path: string) => Found): (path: string) => Found {
  const known = new Map<string, Found>();
  return (path) => {
    const found = known.get(path) ?? look(path);
    known.set(path, found);
    return found;
  };
}

/**
 * Returns a function that finds every real path a path may refer to. The system follows a link
 * before applying a ".." after it, while a program that normalises first drops both, so a path with
 * ".." has two readings. Make one finder for each tool call: it caches what it learns, as a call
 * may name thousands of files.
 */
export function createPlaceFinder(folder: string): (path: string) => Promise<string[]> {
  const isOwn = createInsideCheck([folder]);
  const known = new Map<string, Found>();
  const note = (path: string, found: Found) => {
    known.set(path, found);
    return found;
  };
  const mayExist = createListings();
  const now = (path: string) => known.get(path) ?? note(path, lookNow(path));
  const later = async (path: string) =>
    known.get(path) ?? note(path, (await mayExist(path)) ? await lookUp(path) : {});
  return lookOnce(async (path) => {
    const tidied = resolve(folder, path);
    const search = (reading: string) =>
      isOwn(tidied)
        ? realPathNow(folder, reading, process.platform, now)
        : realPathOf(folder, reading, later);
    const place = await search(tidied);
    note(tidied, { real: place }); // also cache where a missing path would be
    if (!/(^|[\\/])\.\.([\\/]|$)/.test(path)) return [place];
    const asWritten = await search(isAbsolute(path) ? path : `${folder}${sep}${path}`);
    return [...new Set([place, asWritten])];
  });
}

/** So many paths in one folder are looked up by a single listing of it. */
const MANY = 50;

/** Returns a check that is right when it says no, and saves looking up thousands of missing files. */
function createListings(): (path: string) => Promise<boolean> {
  const asked = new Map<string, number>();
  const listings = new Map<string, Promise<Set<string> | undefined>>();
  // A disk may take several spellings for one name.
  const keyOf = (name: string) => name.normalize("NFC").toLowerCase();
  const list = (folder: string) =>
    readdir(folder).then(
      (names) => new Set(names.map(keyOf)),
      ({ code }) => (code === "ENOENT" || code === "ENOTDIR" ? new Set<string>() : undefined),
    );
  return async (path) => {
    const folder = dirname(path);
    const times = (asked.get(folder) ?? 0) + 1;
    asked.set(folder, times);
    if (times <= MANY) return true;
    const listing = listings.get(folder) ?? list(folder);
    listings.set(folder, listing);
    return (await listing)?.has(keyOf(basename(path))) ?? true;
  };
}

/**
 * The algorithm, shared by the synchronous and asynchronous forms: it yields each path to look up.
 */
export function* searchRealPath(
  folder: string,
  path: string,
  platform: NodeJS.Platform = process.platform,
  links = 0,
): Generator<string, string, Found> {
  const rules = pathRulesOf(platform);
  const full = rules.isAbsolute(path) ? path : rules.resolve(folder, path);
  const written = platform === "win32" ? withoutStream(withoutExtendedPrefix(full)) : full;
  if (isNetworkPath(written, platform) || written.length > longestPath(platform)) return written;
  const missing: string[] = [];
  for (let current = written; ; ) {
    const { real, link } = yield current;
    if (real !== undefined) return rules.join(withWholeRoot(real), ...missing);
    if (link !== undefined && links < MAX_LINKS) {
      const holder = yield* searchRealPath(rules.dirname(current), ".", platform, links);
      const end = yield* searchRealPath(holder, link, platform, links + 1);
      return rules.join(end, ...missing);
    }
    const parent = rules.dirname(current);
    if (parent === current) return written;
    const name = rules.basename(current);
    // Most programs on Windows open "file. ." as "file".
    const plain = platform === "win32" && name !== ".." ? name.replace(/[. ]+$/, "") : name;
    if (plain && plain !== name) {
      current = rules.join(parent, plain);
      continue;
    }
    missing.unshift(name);
    current = parent;
  }
}

/** Windows can give a drive's root as "C:", which would mean the drive's current folder. */
export const withWholeRoot = (real: string): string => real.replace(/^[A-Za-z]:$/, "$&\\");

/** Without Windows' long-path prefix, so that the path compares as the ordinary one it names. */
export const withoutExtendedPrefix = (path: string): string =>
  path.replace(/^\\\\[?.]\\UNC\\/i, "\\\\").replace(/^\\\\[?.]\\(?=[A-Za-z]:)/, "");

/** On Windows "file:name" and "file::$DATA" are streams of the file. */
const withoutStream = (path: string) => path.replace(/^([A-Za-z]:)?([^:]*).*$/s, "$1$2");

/**
 * Whether the path names another computer. Such a path is never looked up: on Windows, even that
 * signs the member in to the other computer.
 */
export function isNetworkPath(path: string, platform: NodeJS.Platform = process.platform): boolean {
  return platform === "win32" && /^[\\/](?:[\\/]|\?\?[\\/])/.test(withoutExtendedPrefix(path));
}
