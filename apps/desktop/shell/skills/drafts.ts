// A skill that the agent drafted: the state of its card, and the member's Save.
import { mkdir, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { explainFailure } from "@ombrelay/foundation/files/explain-failure";
import { entryAt } from "@ombrelay/foundation/files/look-up";
import { validateSkillDraft } from "@ombrelay/skills/draft-rules";
import { digestFolder } from "@ombrelay/skills/folder-files";
import { holdSameSkill } from "@ombrelay/skills/other-skills";
import { refusalCode } from "@ombrelay/skills/refusals";
import { NotOwnFileError, withRegularFile } from "@ombrelay/skills/regular-file";
import type { SkillDraftSaveResult, SkillDraftState } from "@ombrelay/types/desktop/skills";
import { diskSkillClash } from "./disk-clash.ts";
import { assertInScratch, type DraftOptions } from "./draft-place.ts";
import { placeOf } from "./local-skills.ts";
import { OldSkillSetAside, reasonOf, type SkillsFolder } from "./skills-folder.ts";

export async function skillDraftState(options: DraftOptions): Promise<SkillDraftState> {
  // This must come before assertInScratch, which throws for a path that doesn't exist. A draft
  // that was deleted thus gets an answer instead of an error.
  if (!(await entryAt(options.draftPath))) return { exists: false };
  const draft = await assertInScratch(options);
  const judged = await validateSkillDraft(draft);
  if (!judged.ok) {
    const { ok, error, ...details } = judged;
    return { exists: true, invalid: error, ...details };
  }
  const { name } = judged;
  // The page sends this digest back with Save, where it ties the save to the content judged here.
  const digest = await digestFolder(draft);
  const clash = await diskSkillClash(options, name);
  const { folder: savedFolder } = await placeOf(options.skillsRoot, name);
  const isSaved = (await entryAt(savedFolder)) !== undefined;
  const isSame = isSaved && (await holdSameSkill(draft, savedFolder));
  const saved = !isSaved ? "none" : isSame ? "same" : "different";
  return { exists: true, name, digest, saved, ...(clash && { clash }) };
}

/**
 * Its own class lets failureOf tell this case from a disk error.
 */
class DraftChanged extends Error {}

type Save = { folder: SkillsFolder; digest: unknown; replace: boolean };

/** Saves all or nothing, and only the content whose `digest` the member was shown. */
export async function saveSkillDraft(
  options: DraftOptions,
  { folder, digest, replace }: Save,
): Promise<SkillDraftSaveResult> {
  const draft = await assertInScratch(options);
  // Validated afresh, since the draft may have changed after its card was shown.
  const judged = await validateSkillDraft(draft);
  if (!judged.ok) {
    // The secret is left out of the answer, and the other details of the failure go to the page.
    const { secret, ...failure } = judged;
    return failure;
  }
  const { name, files } = judged;
  // Copies just the files that validation listed into the staging folder. A throw in here reaches
  // failureOf.
  const fill = async (staged: string) => {
    for (const { path } of files) await copyDraftFile(draft, staged, path);
    // Of the copy, since the agent may still be changing the draft.
    if ((await digestFolder(staged)) !== digest) throw new DraftChanged();
  };
  return folder.write(name, async (swapIn): Promise<SkillDraftSaveResult> => {
    // The place is looked up inside the write, after a skill that a crash left set aside has been
    // put back. Looked up earlier, that skill would be missed and the name would seem free.
    const { folder: destination, refusal } = await placeOf(folder.path, name);
    if (!replace && (await entryAt(destination))) {
      return { ok: false, error: `A skill named ${name} is already saved.` };
    }
    if (refusal) return { ok: false, error: refusal.error, refusal: refusalCode(refusal) };
    // Failures of the swap become results for the page, while errors from the lookups above still
    // reject.
    return swapIn(destination, fill).then(() => ({ ok: true, name }), failureOf);
  });
}

/** Refuses a file that has become a link since the draft was validated. */
const copyDraftFile = (draft: string, staged: string, path: string) =>
  withRegularFile(
    join(draft, path),
    async (file) => {
      const copy = join(staged, path);
      // The owner's execute bit decides for everyone, and the process's umask then narrows the
      // mode. With a umask of 022, a 0o700 script is saved as 0o755 and a plain file as 0o644.
      const isExecutable = ((await file.stat()).mode & 0o100) !== 0;
      await mkdir(dirname(copy), { recursive: true });
      // With "wx" an existing copy is an error, so two listed paths that land on one file, such as
      // A.md and a.md on a disk that ignores case, can't overwrite each other.
      await writeFile(copy, await file.readFile(), {
        flag: "wx",
        mode: isExecutable ? 0o777 : 0o666,
      });
    },
    path,
  );

function failureOf(error: unknown): SkillDraftSaveResult {
  if (error instanceof DraftChanged) {
    const sentence = "The draft changed after it was shown; ask the agent to show it again.";
    return { ok: false, code: "changed", error: sentence };
  }
  if (error instanceof NotOwnFileError) {
    // An error without a refusal adds no such field, because spreading undefined adds nothing.
    const refusal = error.refusal && { refusal: refusalCode(error.refusal) };
    return { ok: false, code: "unsafe", error: error.message, ...refusal };
  }
  if (error instanceof OldSkillSetAside) return { ok: false, error: error.message };
  // Any other error ends here, so a failed swap gives the page a sentence with its reason.
  const sentence = `The skill could not be saved (${reasonOf(error)}).`;
  return { ok: false, error: explainFailure(error, sentence) };
}
