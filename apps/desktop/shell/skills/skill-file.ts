// Reads and saves a SKILL.md, never through a link.
import { constants } from "node:fs";
import { basename, dirname } from "node:path";
import {
  plainOpeningRefusal,
  refusalCode,
  type SkillRefusal,
  type SkillRefusalCode,
} from "@ombrelay/skills/refusals";
import { NotOwnFileError, openRegularFile, withRegularFile } from "@ombrelay/skills/regular-file";
import { execResult } from "@ombrelay/types/desktop/exec-result";
import type { SkillWriteResult } from "@ombrelay/types/desktop/skills";
import { replaceOrdinaryFile } from "../workspaces/ordinary-file.ts";
import { refused } from "./write-results.ts";

const readText = (path: string, decode = (bytes: Buffer) => bytes.toString()) =>
  withRegularFile(path, async (file) => decode(await file.readFile()));

/** A link is a refusal; any other failure is thrown. */
export async function readSkillFile(
  path: string,
  decode?: (bytes: Buffer) => string,
): Promise<{ content: string } | { refusal: SkillRefusalCode; error: string }> {
  try {
    return { content: await readText(path, decode) };
  } catch (error) {
    const refusal = linkRefusalOf(error);
    return { refusal: refusalCode(refusal), error: refusal.error };
  }
}

/** The text, or null when it is refused or can't be read. */
export const skillTextOf = (path: string): Promise<string | null> =>
  readText(path).catch(() => null);

export async function writeSkillFile(path: string, content: string): Promise<SkillWriteResult> {
  const text = content.endsWith("\n") ? content : `${content}\n`;
  const opening = plainOpeningRefusal(text);
  if (opening) return refused(opening);
  try {
    // Opened only to be judged. The text replaces the file whole, so a crash can't leave it empty.
    const file = await openRegularFile(path, constants.O_WRONLY);
    await file.close();
    await replaceOrdinaryFile(path, text);
  } catch (error) {
    return refused(linkRefusalOf(error));
  }
  return execResult(true, `Saved skill ${basename(dirname(path))}`);
}

/** Rethrows every error that isn't about a link. */
function linkRefusalOf(error: unknown): SkillRefusal {
  if (error instanceof NotOwnFileError && error.refusal) return error.refusal;
  throw error;
}
