// Lists a folder for publishing, and later reads the chosen files. The listing only proposes: each
// file is checked again when it is opened.
import type { Dirent, Stats } from "node:fs";
import { lstat, readdir, realpath, stat } from "node:fs/promises";
import { join } from "node:path";
import { mapBounded } from "@ombrelay/foundation/async/map-bounded";
import { byCodeUnits } from "@ombrelay/foundation/values/texts";
import type { SkippedFile } from "@ombrelay/types/artifacts";
import { isInsideFolder } from "../real-paths/real-paths.ts";
import { isSystemJunk } from "./folder-rules.ts";
import { openFailure, readGrantedFile, UnreadableFileError } from "./granted-file.ts";
import { pathBelow } from "./targets.ts";

/** Bounds the cost of a folder that holds a large part of a disk. */
export const WALK_CEILING = 10_000;

export type FolderEntry = {
  /** Below the folder, separated by "/". */
  path: string;
  size: number;
  problem?: "outside" | "not-a-file" | "hard-linked";
  /** For a link: the path of its target, from which it is read. */
  source?: string;
};

export type FolderWalk = { entries: FolderEntry[]; skipped: SkippedFile[]; truncated: boolean };

/** `root` is a real path. Throws an `UnreadableFileError` when a folder can't be listed, unless told otherwise. */
export async function walkFolder(
  root: string,
  entriesOfUnlisted = (error: UnreadableFileError): Dirent[] => {
    throw error;
  },
): Promise<FolderWalk> {
  const walk: FolderWalk = { entries: [], skipped: [], truncated: false };
  const skipFolder = (path: string, reason: string) =>
    walk.skipped.push({ path: `${path}/`, reason });

  async function visit(prefix: string) {
    const listed = await readdir(join(root, prefix), { withFileTypes: true }).catch((error) =>
      entriesOfUnlisted(naming(prefix || "The folder", openFailure(error))),
    );
    for (const entry of listed.sort((a, b) => byCodeUnits(a.name, b.name))) {
      if (walk.truncated) return;
      if (!isSystemJunk(entry.name)) await take(entry, prefix + entry.name);
    }
  }

  async function take(entry: Dirent, path: string) {
    if (entry.isSymbolicLink()) return await takeLink(path);
    if (entry.isDirectory()) {
      if (entry.name.startsWith(".")) return skipFolder(path, "hidden");
      if (entry.name === "node_modules") return skipFolder(path, "folder not included");
      return await visit(`${path}/`);
    }
    walk.truncated = entry.isFile() && walk.entries.length >= WALK_CEILING;
    if (walk.truncated) return;
    walk.entries.push(fileEntry(path, await lstat(join(root, path)).catch(() => undefined)));
  }

  async function takeLink(path: string) {
    const real = await realpath(join(root, path)).catch(() => undefined);
    const found = real === undefined ? undefined : await stat(real).catch(() => undefined);
    if (real === undefined || !found) return walk.entries.push(fileEntry(path, undefined));
    if (!isInsideFolder(root, real))
      return walk.entries.push({ path, size: 0, problem: "outside" });
    if (found.isDirectory()) return skipFolder(path, "folder not included");
    walk.entries.push({ ...fileEntry(path, found), source: pathBelow(root, real) });
  }

  await visit("");
  return walk;
}

function fileEntry(path: string, found: Stats | undefined): FolderEntry {
  if (!found?.isFile()) return { path, size: 0, problem: "not-a-file" };
  return found.nlink > 1 ? { path, size: 0, problem: "hard-linked" } : { path, size: found.size };
}

/** The files with their bytes. A refusal's message is a whole sentence. */
export const readFolderFiles = <File extends { source: string; size: number }>(
  root: string,
  files: readonly File[],
): Promise<(File & { bytes: Buffer })[]> =>
  mapBounded(files, async (file) => {
    const read = readGrantedFile(join(root, file.source), { root, size: file.size });
    const bytes = await read.catch((error: unknown) => {
      throw error instanceof UnreadableFileError ? naming(file.source, error) : error;
    });
    return { ...file, bytes };
  });

/** The refusal as a whole sentence, which begins with the path. */
const naming = (path: string, { reason, message, size }: UnreadableFileError) =>
  new UnreadableFileError(reason, `${path} ${message}.`, size);
