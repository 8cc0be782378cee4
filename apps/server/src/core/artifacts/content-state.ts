// Tells whether a page or folder is still what the member was asked about.
import type { BigIntStats } from "node:fs";
import { lstat } from "node:fs/promises";
import { join } from "node:path";
import { mapBounded } from "@ombrelay/foundation/async/map-bounded";
import { digestOfFile } from "@ombrelay/foundation/files/digest";
import { entryAt, realPathOrSame } from "@ombrelay/foundation/files/look-up";
import { isOrLiesIn } from "@ombrelay/foundation/files/paths";
import { MIB } from "@ombrelay/foundation/values/amounts";
import { digestOf } from "@ombrelay/foundation/values/secrets";
import { folderFileType, isHiddenPath } from "./folder-rules.ts";
import { walkFolder } from "./folder-walk.ts";

/** More than a publish takes. A folder that holds more is refused by it. */
const MOST_BYTES = 64 * MIB;

/**
 * Differs once other bytes would be published. What only touches the files makes no difference, as a
 * program does that marks them as synced while the question is open.
 */
export function contentState(path: string): Promise<string> {
  let left = MOST_BYTES;
  return stateOf(path, async (file) => {
    left -= Number(file.found.size);
    if (left < 0) return timesOf(file);
    return digestOfFile(file.real).catch(() => timesOf(file));
  });
}

/** Differs after any change, also one that was undone since: no program can set these times. */
export const changeState = (path: string): Promise<string> => stateOf(path, timesOf);

/** A link is published as the file that it leads to. */
type Found = { path: string; real: string; found: BigIntStats };

const timesOf = ({ found: { ino, size, mtimeNs, ctimeNs } }: Found): string =>
  [ino, size, mtimeNs, ctimeNs].join(" ");

async function stateOf(
  path: string,
  describe: (file: Found) => Promise<string> | string,
): Promise<string> {
  const top = await realPathOrSame(path);
  const isFolder = (await entryAt(top))?.isDirectory() === true;
  const found = await mapBounded(isFolder ? await filesIn(top) : [top], (file) => look(file, top));
  const lines = await mapBounded(
    found.flat(),
    async (file) => `${file.path} ${await describe(file)}`,
  );
  return digestOf(lines.join("\n"));
}

/** None for a link that leads out of the folder: nothing is published through it, nor read. */
async function look(path: string, top: string): Promise<Found[]> {
  const real = await realPathOrSame(path);
  if (!isOrLiesIn(top, real)) return [];
  const found = await lstat(real, { bigint: true }).catch(() => undefined);
  return found?.isFile() ? [{ path, real, found }] : [];
}

/** The files that may be published, in a fixed order. */
async function filesIn(top: string): Promise<string[]> {
  const { entries } = await walkFolder(top, () => []);
  return entries.flatMap(({ path }) =>
    folderFileType(path) && !isHiddenPath(path) ? [join(top, path)] : [],
  );
}
