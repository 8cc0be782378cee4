// Where a path really leads, also when it doesn't exist yet: what is written through a dangling link
// lands at the link's target, so both are judged by the place where a write would land.
import { lstatSync, readlinkSync, realpathSync } from "node:fs";
import { readlink, realpath } from "node:fs/promises";
import { isAbsolute, resolve, sep } from "node:path";
import { pathRulesOf } from "@ombrelay/foundation/paths";
import { isInside } from "./inside.ts";

/** Followed by hand; as many as the system itself follows. */
const MAX_LINKS = 40;

/** The path's real path, read from the folder when it is relative. An absolute one is read as it stands. */
export async function realPathOf(folder: string, path: string): Promise<string> {
  const search = searchRealPath(folder, path);
  let step = search.next();
  while (!step.done) {
    const { ask, path: asked } = step.value;
    const answer = ask === "link" ? readlink(asked) : realpath(asked);
    step = search.next(await answer.catch(() => undefined));
  }
  return step.value;
}

/**
 * The same without a wait, in a small part of the time. It is for the app's own places and the folder
 * a chat works in: any other may lie on a share that doesn't answer, which must hold up nobody else.
 */
export function realPathNow(
  folder: string,
  path: string,
  platform: NodeJS.Platform = process.platform,
): string {
  const search = searchRealPath(folder, path, platform);
  let step = search.next();
  while (!step.done) step = search.next(askNow(step.value));
  return step.value;
}

function askNow({ ask, path }: Question) {
  try {
    // Asked first, since a missing file costs far more as an error.
    if (!lstatSync(path, { throwIfNoEntry: false })) return undefined;
    return ask === "link" ? readlinkSync(path) : realpathSync.native(path);
  } catch {
    return undefined; // whatever the reason, the search goes on from here
  }
}

/**
 * Every place that a path named in a chat may mean. The system follows a link before the ".." behind
 * it, while a program that tidies the path first drops both: with "..", either reading counts.
 */
export async function realPlacesOf(folder: string, path: string): Promise<string[]> {
  const tidied = resolve(folder, path);
  const asWritten = isAbsolute(path) ? path : `${folder}${sep}${path}`;
  const readings = /(^|[\\/])\.\.([\\/]|$)/.test(path) ? [tidied, asWritten] : [path];
  const find = isInside(folder, tidied) ? realPathNow : realPathOf;
  return [...new Set(await Promise.all(readings.map((reading) => find(folder, reading))))];
}

type Question = { ask: "real path" | "link"; path: string };

/** The search itself: it puts its questions to whoever asks the disk. */
export function* searchRealPath(
  folder: string,
  path: string,
  platform: NodeJS.Platform = process.platform,
  links = 0,
): Generator<Question, string, string | undefined> {
  const rules = pathRulesOf(platform);
  const full = rules.isAbsolute(path) ? path : rules.resolve(folder, path);
  const written = platform === "win32" ? withoutStream(withoutExtendedPrefix(full)) : full;
  if (isNetworkPath(written, platform)) return written;
  const missing: string[] = [];
  for (let current = written; ; ) {
    const real = yield { ask: "real path", path: current };
    // A drive's root can come back as "C:", which would mean the drive's current folder.
    if (real !== undefined) return rules.join(real.replace(/^[A-Za-z]:$/, "$&\\"), ...missing);
    const target = links < MAX_LINKS ? yield { ask: "link", path: current } : undefined;
    if (target !== undefined) {
      const holder = yield* searchRealPath(rules.dirname(current), ".", platform, links);
      const end = yield* searchRealPath(holder, target, platform, links + 1);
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

/** Without Windows' long-path prefix, so that the path compares as the ordinary one it names. */
export const withoutExtendedPrefix = (path: string): string =>
  path.replace(/^\\\\[?.]\\UNC\\/i, "\\\\").replace(/^\\\\[?.]\\(?=[A-Za-z]:)/, "");

/** On Windows "file:name" and "file::$DATA" are streams of the file. */
const withoutStream = (path: string) => path.replace(/^([A-Za-z]:)?([^:]*).*$/s, "$1$2");

/**
 * Whether the path names another computer. The disk is never asked about one: on Windows a mere look
 * signs the member in there.
 */
export function isNetworkPath(path: string, platform: NodeJS.Platform = process.platform): boolean {
  return platform === "win32" && /^[\\/](?:[\\/]|\?\?[\\/])/.test(withoutExtendedPrefix(path));
}
