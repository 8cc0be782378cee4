// Reads and writes a skill's SKILL.md. Checks are made on the opened file, never on its path.
import { errorCodeOf } from "@ombrelay/foundation/values/errors";
import { ownText } from "@ombrelay/foundation/values/text-in-utf8";
import { NotOwnFileError, openRegularFile } from "@ombrelay/skills/regular-file";
import { ApiError } from "../../core/http/errors.ts";
import { replaceFile } from "../../core/real-paths/replace-file.ts";

const IS_LINK = "skill_file_is_link";

/** Whether the file was rejected as a link. Listings skip such a skill. */
export const isLinkRefusal = (error: unknown): boolean =>
  error instanceof ApiError && error.code === IS_LINK;

const openSkillFile = (path: string) =>
  openRegularFile(path).catch((error) => {
    if (!(error instanceof NotOwnFileError)) throw error;
    const code = error.refusal ? IS_LINK : "skill_file_not_regular";
    throw new ApiError(422, code, error.message, undefined, { cause: error });
  });

/** The file's text; with `maxBytes` only its start. */
export async function readSkillFile(path: string, maxBytes?: number): Promise<string> {
  const file = await openSkillFile(path);
  try {
    if (maxBytes === undefined) return ownText(await file.readFile());
    const { buffer, bytesRead } = await file.read(Buffer.alloc(maxBytes), 0, maxBytes, 0);
    return buffer.toString("utf8", 0, bytesRead);
  } finally {
    await file.close();
  }
}

/** Replaces the file whole. Returns whether it existed. */
export async function writeSkillFile(path: string, content: string): Promise<"added" | "updated"> {
  const isThere = await judgeSkillFile(path);
  await replaceFile(path, content);
  return isThere ? "updated" : "added";
}

/** Whether there is a file, which is then one that a save may replace. */
async function judgeSkillFile(path: string): Promise<boolean> {
  try {
    await (await openSkillFile(path)).close();
    return true;
  } catch (error) {
    if (errorCodeOf(error) === "ENOENT") return false;
    throw error;
  }
}
