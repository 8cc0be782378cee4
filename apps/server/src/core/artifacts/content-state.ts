// Tells whether a page or folder is still what the member was asked about.
import type { BigIntStats } from "node:fs";
import { lstat, readdir, realpath } from "node:fs/promises";
import { join } from "node:path";
import { digestOfFile } from "@ombrelay/foundation/files/digest";
import { MIB } from "@ombrelay/foundation/values/amounts";
import { digestOf } from "@ombrelay/foundation/values/secrets";
import { byCodeUnits } from "@ombrelay/foundation/values/texts";
import { folderFileType, isSystemJunk } from "./folder-rules.ts";

/** Both are more than a publish takes. A folder that holds more is refused by it. */
const MOST_FILES = 20_000;
const MOST_BYTES = 64 * MIB;

/**
 * Differs once other bytes would be published. What only touches the files makes no difference, as a
 * program does that marks them as synced while the question is open.
 */
export function contentState(path: string): Promise<string> {
  let left = MOST_BYTES;
  return stateOf(path, async (file, found) => {
    left -= Number(found.size);
    if (left < 0) return timesOf(file, found);
    return digestOfFile(file).catch(() => timesOf(file, found));
  });
}

/** Differs after any change, also one that was undone since: no program can set these times. */
export const changeState = (path: string): Promise<string> => stateOf(path, timesOf);

type Describe = (file: string, found: BigIntStats) => Promise<string> | string;

const timesOf: Describe = (_file, { ino, size, mtimeNs, ctimeNs }) =>
  [ino, size, mtimeNs, ctimeNs].join(" ");

async function stateOf(path: string, describe: Describe): Promise<string> {
  const lines: string[] = [];
  let files = 0;

  /** A link is published as the file that it leads to. */
  async function add(file: string) {
    const real = await realpath(file).catch(() => file);
    const found = await lstat(real, { bigint: true }).catch(() => undefined);
    if (found?.isFile()) lines.push(`${file} ${await describe(real, found)}`);
  }

  async function addFolder(folder: string) {
    const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
    for (const entry of entries.sort((a, b) => byCodeUnits(a.name, b.name))) {
      const { name } = entry;
      if (isSystemJunk(name)) continue;
      if (entry.isFile()) files += 1;
      if (files > MOST_FILES) return;
      // Neither is published.
      if (name.startsWith(".") || name === "node_modules") continue;
      if (entry.isDirectory()) await addFolder(join(folder, name));
      else if (folderFileType(name)) await add(join(folder, name));
    }
  }

  const real = await realpath(path).catch(() => path);
  const found = await lstat(real).catch(() => undefined);
  await (found?.isDirectory() ? addFolder(real) : add(real));
  return digestOf(lines.join("\n"));
}
