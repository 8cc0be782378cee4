// The rules that a skill drafted by the agent must meet before it is saved. The engine's tool and
// the save share them, so they can't disagree.
import { readFile } from "node:fs/promises";
import { basename, join, resolve } from "node:path";
import { groupedCount } from "@ombrelay/foundation/values/amounts";
import { listFiles, type SkillDraftFile, type SkillFolderListing } from "./folder-files.ts";
import { frontmatterBlock, frontmatterKeys, frontmatterValue } from "./front-matter-lines.ts";
import { isSkillName } from "./names.ts";
import {
  plainOpeningRefusal,
  refusalCode,
  type SkillRefusal,
  type SkillRefusalCode,
  secondSkillMdRefusal,
} from "./refusals.ts";
import { type SkillSecret, secretsInFiles, secretWords } from "./secrets.ts";

export const MAX_NAME = 64;
export const MAX_DESCRIPTION = 1024;
/** The engine reads the whole file into the model's context. */
export const MAX_SKILL_MD = 256 * 1024;
/**
 * Holds for each file, though `SKILL.md` meets its own lower limit first.
 */
export const MAX_FILE = 4 * 1024 * 1024;
/** A plugin's cap, so that a saved skill can be shared as one. */
export const MAX_TOTAL = 8 * 1024 * 1024;
export const MAX_FILES = 100;

/**
 * A failure always has a sentence. `refusal` is set only for rules that have a code, and `secret`
 * only when one was found.
 */
export type SkillDraftResult =
  | { ok: true; name: string; description: string; files: SkillDraftFile[]; total: number }
  | { ok: false; error: string; refusal?: SkillRefusalCode; secret?: SkillSecret };

type Failure = Extract<SkillDraftResult, { ok: false }>;

const failed = (error: string): Failure => ({ ok: false, error });
const refused = (refusal: SkillRefusal): Failure => ({
  ok: false,
  error: refusal.error,
  refusal: refusalCode(refusal),
});

/**
 * Rounds for the sentence alone; the limits themselves are compared in bytes.
 */
const kib = (bytes: number) => `${groupedCount(Math.round(bytes / 1024))} KiB`;

/** Validates the draft in `folder`. Each broken rule yields a sentence that says what to do. */
export async function validateSkillDraft(folder: string): Promise<SkillDraftResult> {
  // The checks go from cheap to costly: the listing gives names and sizes, so a folder over a
  // limit is refused before any content is read here. The first failure is returned, so a draft
  // with several faults learns of them one at a time.
  let listing: SkillFolderListing;
  try {
    listing = await listFiles(folder);
  } catch {
    return failed(`The folder \`${folder}\` cannot be read; check that it exists.`);
  }
  if ("error" in listing) return refused(listing.refusal);
  const { files } = listing;
  const total = files.reduce((sum, { size }) => sum + size, 0);
  const failure = sizeFailure(files, total);
  if (failure) return failure;

  // `sizeFailure` has made sure that the file is listed and within 256 KiB. A read that fails even
  // so rejects the promise, as only the listing is caught.
  const text = await readFile(join(folder, "SKILL.md"), "utf8");
  // Resolved first, since the base name of "." would be "." and not the folder's name.
  const judged = judgeText(text, files, basename(resolve(folder)));
  if (!judged.ok) return judged;
  const [secret] = await secretsInFiles(folder, files);
  if (secret) {
    const error = `\`${secret.file}\` looks like it holds ${secretWords(secret.kind)}; remove it.`;
    return { ok: false, error, secret };
  }
  return { ...judged, files, total };
}

/**
 * The order decides which sentence is given when several limits are broken: count, total,
 * `SKILL.md`, then the first supporting file that is too large.
 */
function sizeFailure(files: readonly SkillDraftFile[], total: number): Failure | undefined {
  if (files.length > MAX_FILES) {
    return failed(
      `The folder holds ${files.length} files, over the ${MAX_FILES}-file limit; ` +
        "leave out what the skill does not need.",
    );
  }
  if (total > MAX_TOTAL) {
    return failed(
      `The folder is ${kib(total)} in total, over the ${kib(MAX_TOTAL)} limit; ` +
        "shrink it or leave files out.",
    );
  }
  // The case must match, so a lone "skill.md" counts as missing even on a disk that would open it
  // under either name.
  const skillMd = files.find(({ path }) => path === "SKILL.md");
  if (!skillMd) {
    return failed(
      "The folder has no `SKILL.md`; add one with `name` and `description` frontmatter.",
    );
  }
  if (skillMd.size > MAX_SKILL_MD) {
    return failed(
      `\`SKILL.md\` is ${kib(skillMd.size)}, over the ${kib(MAX_SKILL_MD)} limit; ` +
        "move detail into supporting files.",
    );
  }
  const large = files.find(({ size }) => size > MAX_FILE);
  if (!large) return undefined;
  return failed(
    `\`${large.path}\` is ${kib(large.size)}, over the ${kib(MAX_FILE)} limit ` +
      "for a supporting file; shrink it or leave it out.",
  );
}

function judgeText(
  text: string,
  files: readonly SkillDraftFile[],
  folderName: string,
): Failure | { ok: true; name: string; description: string } {
  // Asked only of a text that begins with dashes, after a byte order mark if there is one. An
  // opening such as "---js" thus gets its own sentence instead of the general one below.
  const opening = /^\uFEFF?---/.test(text) ? plainOpeningRefusal(text) : null;
  if (opening) return refused(opening);
  if (frontmatterBlock(text) === null) {
    return failed(
      "`SKILL.md` must start with a `---` frontmatter block holding `name` and `description`.",
    );
  }
  const second = secondSkillMdRefusal(files.map(({ path }) => path));
  if (second) return refused(second);
  // The block was found above, so the keys can't be null. They are compared by exact case, so
  // "Name" is one to remove.
  const others = frontmatterKeys(text)!.filter((key) => key !== "name" && key !== "description");
  if (others.length > 0) {
    const named = others.map((key) => `\`${key}\``).join(", ");
    return failed(
      `The \`SKILL.md\` frontmatter must hold only \`name\` and \`description\`; remove ${named}.`,
    );
  }

  const name = frontmatterValue(text, ["name"]);
  if (name === null) return failed("The `SKILL.md` frontmatter needs a `name`.");
  // The form is judged before the length and the folder, so the later sentences only ever quote a
  // name that is well formed.
  if (!isSkillName(name)) {
    return failed(
      `The \`name\` "${name}" must be kebab-case: ` +
        "lowercase letters and digits joined by single hyphens.",
    );
  }
  // A name of exactly 64 characters passes.
  if (name.length > MAX_NAME) {
    return failed(`The \`name\` is ${name.length} characters; it can be at most ${MAX_NAME}.`);
  }
  if (name !== folderName) {
    return failed(
      `The \`name\` "${name}" must equal the folder's name "${folderName}"; ` +
        "rename one to match the other.",
    );
  }
  const description = frontmatterValue(text, ["description"]);
  if (description === null) {
    return failed("The `SKILL.md` frontmatter needs a non-empty `description`.");
  }
  // Length counts UTF-16 units, so most emoji take two or more of the 1,024.
  if (description.length > MAX_DESCRIPTION) {
    return failed(
      `The \`description\` is ${groupedCount(description.length)} characters; ` +
        `it can be at most ${groupedCount(MAX_DESCRIPTION)}.`,
    );
  }
  return { ok: true, name, description };
}
