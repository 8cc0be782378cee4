// Opens a skill's file for reading or saving. A link planted in a skill's folder must neither
// reveal its target nor be written through.
import { constants } from "node:fs";
import { type FileHandle, lstat, open } from "node:fs/promises";
import { basename } from "node:path";
import { linkRefusal, type SkillRefusal } from "./refusals.ts";

/**
 * The entry is not a regular file of the skill's own. For a link, the error carries its refusal.
 */
export class NotOwnFileError extends Error {
  readonly refusal: SkillRefusal | undefined;

  constructor(error: string, refusal?: SkillRefusal) {
    super(error);
    this.name = "NotOwnFileError";
    this.refusal = refusal;
  }
}

const isLink = (path: string, kind: "symbolic" | "hard") => {
  const refusal = linkRefusal(basename(path), kind);
  return new NotOwnFileError(refusal.error, refusal);
};

const isNotRegular = (path: string) =>
  new NotOwnFileError(
    `\`${basename(path)}\` is not a regular file; remove it or replace it with one.`,
  );

/** Opens a regular file that has one name, else throws `NotOwnFileError` or the system's error. */
export async function openRegularFile(
  path: string,
  access: number = constants.O_RDONLY,
): Promise<FileHandle> {
  // Checked before opening, which would hang at a pipe and would follow a link on Windows.
  const named = await lstat(path);
  if (named.isSymbolicLink()) throw isLink(path, "symbolic");
  if (!named.isFile()) throw isNotRegular(path);

  const file = await open(path, access | (constants.O_NOFOLLOW ?? 0)).catch((error) => {
    throw error?.code === "ELOOP" ? isLink(path, "symbolic") : error;
  });
  try {
    const opened = await file.stat();
    if (!opened.isFile()) throw isNotRegular(path);
    if (opened.nlink > 1) throw isLink(path, "hard");
    return file;
  } catch (error) {
    await file.close();
    throw error;
  }
}
