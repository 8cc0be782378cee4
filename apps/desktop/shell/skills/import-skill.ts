// Brings a skill into the member's skills folder: from a folder, an archive or a template's text.
import { mkdir, writeFile } from "node:fs/promises";
import { basename, join } from "node:path";
import { copyFolder } from "@ombrelay/foundation/files/copy-folder";
import { entryAt } from "@ombrelay/foundation/files/look-up";
import { makeWritable } from "@ombrelay/foundation/files/make-writable";
import { assertDriveAnswers } from "@ombrelay/foundation/files/patient-looks";
import { removeRetrying } from "@ombrelay/foundation/files/remove-entries";
import { noNameRefusal, plainOpeningRefusal } from "@ombrelay/skills/refusals";
import { modeOfSkillFile } from "@ombrelay/skills/script-mode";
import { unpackArchive } from "@ombrelay/skills/unpack-archive";
import type { SkillWriteResult } from "@ombrelay/types/desktop/skills";
import { makeTemporaryFolder, realPathOf } from "./disk.ts";
import { type JudgedSkill, judgeSkillFolder } from "./judge-folder.ts";
import { placeOf } from "./local-skills.ts";
import type { SkillsFolder } from "./skills-folder.ts";
import { failed, refused, written } from "./write-results.ts";

type Target = { folder: SkillsFolder; overwrite: boolean };

/** `sourceDir` is a folder, or an archive whatever its name ends in. */
export async function importSkill({
  sourceDir,
  ...target
}: Target & { sourceDir: string }): Promise<SkillWriteResult> {
  await assertDriveAnswers(sourceDir);
  // Anything but a regular file takes the folder path, a missing entry included, and
  // `judgeSkillFolder` settles what it is. Archives are unpacked first and then judged by the same
  // rules.
  if (!(await entryAt(sourceDir))?.isFile()) return importFolder(sourceDir, target);
  const unpacked = await makeTemporaryFolder("brivane-skill-");
  try {
    const refusal = await unpackArchive(sourceDir, unpacked, { modeOf: modeOfSkillFile });
    // The `await` matters: returning the bare promise would let `finally` delete the unpacked
    // folder while it is still being judged and copied.
    if (!refusal) return await importFolder(unpacked, target);
    if (!("archive" in refusal)) return refused(refusal);
    return { ...failed(refusal.error), archive: refusal.archive };
  } finally {
    await removeRetrying(unpacked);
  }
}

/**
 * The judged `sourceDir` may lie one folder below `picked`, so the copy starts from the judged
 * path.
 */
async function importFolder(picked: string, target: Target): Promise<SkillWriteResult> {
  const judged = await judgeSkillFolder(picked);
  return "failure" in judged ? judged.failure : importSkillFolder(judged, target);
}

/**
 * The place is looked up inside the `folder.write` callback, next to the swap that relies on it.
 * The skill is filed under the name from its SKILL.md, whatever the source folder is called.
 */
const importSkillFolder = (
  { sourceDir, name, content }: JudgedSkill,
  { folder, overwrite }: Target,
): Promise<SkillWriteResult> =>
  folder.write(name, async (swapIn) => {
    const { folder: destination, refusal } = await placeOf(folder.path, name);
    const imported = { ...written(`Imported skill to ${destination}`, content), name };
    // The order decides the answer. Without `overwrite`, a taken place reports "exists" even if
    // `placeOf` also refused it. With `overwrite`, the same-folder case succeeds before that
    // refusal is looked at.
    if (await entryAt(destination)) {
      if (!overwrite) return { ...refused({ code: "exists", error: taken(destination) }), name };
      // Picking the installed skill itself counts as done, since replacing a folder with a copy of
      // itself gains nothing. Real paths are compared so that a link to the same folder is
      // recognised too.
      if ((await realPathOf(destination)) === (await realPathOf(sourceDir))) return imported;
      if (refusal) return refused(refusal);
    }
    // The callback fills `staged`, not `destination`, so the copy and the permission change both
    // come before the swap.
    await swapIn(destination, async (staged) => {
      // The picked folder may hold the staging folder, and the copy must not walk into itself.
      const leavesOut = (path: string) => basename(path) === basename(staged);
      await copyFolder(sourceDir, staged, { leavesOut });
      // The copy is the member's to edit, also when the original is read-only.
      await makeWritable(staged);
    });
    return imported;
  });

const taken = (destination: string) => `Skill already exists at ${destination}`;

/** Makes the skill `name` with `content` as its only file. */
export async function createSkillFolder({
  folder,
  overwrite,
  name,
  content,
}: Target & { name: string; content: string }): Promise<SkillWriteResult> {
  // Both text checks run before `folder.write`, so a refused text causes no write. They are the
  // same two that `judgeSkillFolder` applies to an imported SKILL.md.
  const textRefusal = plainOpeningRefusal(content) ?? noNameRefusal(content);
  if (textRefusal) return refused(textRefusal);
  return folder.write(name, async (swapIn) => {
    const { folder: destination, refusal } = await placeOf(folder.path, name);
    if (!overwrite && (await entryAt(destination))) return failed(taken(destination));
    if (refusal) return refused(refusal);
    await swapIn(destination, async (staged) => {
      // Without `recursive`, `mkdir` fails if the staged folder already exists, and the "wx" flag
      // below likewise refuses an existing file. Leftovers therefore can't end up in the new
      // skill.
      await mkdir(staged);
      await writeFile(join(staged, "SKILL.md"), content, { flag: "wx" });
    });
    return written(`Installed skill to ${destination}`, content);
  });
}
