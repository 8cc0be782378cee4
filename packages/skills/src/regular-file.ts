// Opens a skill's file for reading or saving. A link planted in a skill's folder must neither
// reveal its target nor be written through.
import { constants, type Stats } from "node:fs";
import { type FileHandle, lstat, open } from "node:fs/promises";
import { basename } from "node:path";
import { linkRefusal, type SkillRefusal } from "./refusals.ts";

/**
 * The entry is not a regular file of the skill's own. For a link, the error carries its refusal.
 */
export class NotOwnFileError extends Error {
  readonly refusal: SkillRefusal | undefined;

  constructor(error: string, refusal?: SkillRefusal, options?: ErrorOptions) {
    super(error, options);
    this.name = "NotOwnFileError";
    this.refusal = refusal;
  }
}

const linkError = (label: string, kind: "symbolic" | "hard") => {
  const refusal = linkRefusal(label, kind);
  return new NotOwnFileError(refusal.error, refusal);
};

const notRegularError = (label: string, path: string, found: Stats) => {
  const error = `\`${label}\` is not a regular file; remove it or replace it with one.`;
  const cause = found.isDirectory() ? { code: "EISDIR", path } : undefined;
  return new NotOwnFileError(error, undefined, { cause });
};

/**
 * Opens a regular file that has one name, else throws the system's error or `NotOwnFileError`, which
 * calls the file `label`.
 */
export async function openRegularFile(
  path: string,
  access: number = constants.O_RDONLY,
  label: string = basename(path),
): Promise<FileHandle> {
  // Checked before opening, which would hang at a pipe and would follow a link on Windows.
  const named = await lstat(path);
  if (named.isSymbolicLink()) throw linkError(label, "symbolic");
  if (!named.isFile()) throw notRegularError(label, path, named);

  const file = await open(path, access | (constants.O_NOFOLLOW ?? 0)).catch((error) => {
    throw error?.code === "ELOOP" ? linkError(label, "symbolic") : error;
  });
  try {
    const opened = await file.stat();
    if (!opened.isFile()) throw notRegularError(label, path, opened);
    if (opened.nlink > 1) throw linkError(label, "hard");
    return file;
  } catch (error) {
    await file.close();
    throw error;
  }
}

/** Runs `use` on a file that `openRegularFile` accepts for reading, and closes it. */
export async function withRegularFile<Result>(
  path: string,
  use: (file: FileHandle) => Promise<Result>,
  label?: string,
): Promise<Result> {
  const file = await openRegularFile(path, constants.O_RDONLY, label);
  try {
    return await use(file);
  } finally {
    await file.close();
  }
}
