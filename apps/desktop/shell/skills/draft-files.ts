// The files of a draft and of the saved skill of its name, for the draft card's panel.
import { createHash } from "node:crypto";
import type { FileHandle } from "node:fs/promises";
import { extname, join } from "node:path";
import { mapBounded } from "@ombrelay/foundation/async/map-bounded";
import { entryAt } from "@ombrelay/foundation/files/look-up";
import { skillName } from "@ombrelay/skills/front-matter-lines";
import { isSkillName } from "@ombrelay/skills/names";
import { NotOwnFileError, withRegularFile } from "@ombrelay/skills/regular-file";
import type { HashedSkillFile, SkillDraftFileView } from "@ombrelay/types/desktop/skills";
import { assertInScratch, type DraftOptions } from "./draft-place.ts";
import { filesIn, placeOf } from "./local-skills.ts";
import { skillTextOf } from "./skill-file.ts";

/**
 * The two limits act differently: longer text is shown up to the limit and marked as truncated,
 * while a larger image isn't shown and is reported as binary with its size.
 */
const MAX_TEXT = 512 * 1024;
const MAX_IMAGE = 4 * 1024 * 1024;
/** An SVG can carry script, so it is shown as text. */
const IMAGE_MIME: Record<string, string> = {
  ".png": "image/png",
  ".jpg": "image/jpeg",
  ".jpeg": "image/jpeg",
  ".gif": "image/gif",
  ".webp": "image/webp",
};

/** Also for a draft that breaks the rules, so that the member can see what is wrong. */
async function sides(options: DraftOptions) {
  const draft = await assertInScratch(options);
  // The saved skill is looked up by the name in the draft's front matter, not by the draft's
  // folder name. A name that breaks the rules never reaches placeOf, and the draft is then shown
  // alone.
  const name = skillName(await skillTextOf(join(draft, "SKILL.md")));
  const saved = isSkillName(name) ? (await placeOf(options.skillsRoot, name)).folder : undefined;
  // placeOf also gives a folder for a name that isn't saved yet, so the entry must be looked up
  // before that folder counts as saved.
  return { draft, saved: saved && (await entryAt(saved)) ? saved : undefined };
}

export async function skillDraftFiles(options: DraftOptions) {
  const { draft, saved } = await sides(options);
  return { draft: await withHashes(draft), saved: saved ? await withHashes(saved) : null };
}

const withHashes = async (folder: string): Promise<HashedSkillFile[]> =>
  mapBounded((await filesIn(folder)) ?? [], ({ path, size }) =>
    withListedFile(folder, path, async (file) => {
      const hash = createHash("sha256");
      // Hashing chunk by chunk avoids holding a whole file in memory.
      for await (const chunk of file.createReadStream()) hash.update(chunk);
      return { path, size, sha256: hash.digest("hex") };
    }),
  );

export async function skillDraftFile(
  options: DraftOptions,
  relPath: string,
  which: "draft" | "saved",
): Promise<SkillDraftFileView> {
  const folder = (await sides(options))[which];
  const files = folder ? await filesIn(folder) : null;
  // The path must equal a listed one exactly, before it is joined to the folder. So
  // "../report/SKILL.md" is refused even where it would lead back to a real file, and asking for
  // the saved side without a saved skill fails the same way.
  if (!folder || !files?.some(({ path }) => path === relPath)) {
    throw new Error(`\`${relPath}\` is not a file of this skill.`);
  }
  return withListedFile(folder, relPath, async (file) => {
    const { size } = await file.stat();
    // The extension decides, not the bytes, and its case doesn't matter: "a.PNG" gives image/png.
    const mime = IMAGE_MIME[extname(relPath).toLowerCase()];
    if (!mime) return (await textViewOf(file)) ?? { kind: "binary", size };
    if (size > MAX_IMAGE) return { kind: "binary", size };
    return { kind: "image", mime, base64: await file.readFile("base64") };
  });
}

async function textViewOf(file: FileHandle): Promise<SkillDraftFileView | undefined> {
  // Reading one byte past the limit tells a file of exactly 524288 bytes, which is whole, from a
  // longer one, where 524289 bytes arrive and the last is dropped.
  const { buffer, bytesRead } = await file.read(Buffer.alloc(MAX_TEXT + 1), 0, MAX_TEXT + 1, 0);
  const isCut = bytesRead > MAX_TEXT;
  const bytes = buffer.subarray(0, Math.min(bytesRead, MAX_TEXT));
  try {
    // As a stream, the decoder holds back a character that the cut has split.
    const text = new TextDecoder("utf-8", { fatal: true }).decode(bytes, { stream: isCut });
    return { kind: "text", text, ...(isCut && { truncated: true }) };
  } catch {
    // The fatal decoder throws on bytes that aren't UTF-8, and the caller turns this undefined
    // into a binary view.
    return undefined;
  }
}

const withListedFile = <Result>(
  folder: string,
  path: string,
  use: (file: FileHandle) => Promise<Result>,
): Promise<Result> =>
  withRegularFile(join(folder, path), use).catch((error) => {
    // Other failures, such as a file that has vanished, pass through unchanged.
    if (!(error instanceof NotOwnFileError)) throw error;
    throw new Error(`\`${path}\` is not a regular file.`, { cause: error });
  });
