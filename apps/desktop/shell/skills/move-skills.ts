// Brings in the skills of another assistant's move bundle, each as a picked folder is imported.
import { mkdir, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { mapBounded } from "@ombrelay/foundation/async/map-bounded";
import { isDiskFull } from "@ombrelay/foundation/files/disk-full";
import { removeRetrying } from "@ombrelay/foundation/files/remove-entries";
import { messageOf } from "@ombrelay/foundation/values/errors";
import { byCodeUnits } from "@ombrelay/foundation/values/texts";
import { type BundledSkill, bundleSkills } from "@ombrelay/skills/bundle-skills";
import { digestFiles } from "@ombrelay/skills/folder-files";
import { skillDescription } from "@ombrelay/skills/front-matter-lines";
import { holdSameSkill } from "@ombrelay/skills/other-skills";
import { refusalCode } from "@ombrelay/skills/refusals";
import { modeOfSkillFile } from "@ombrelay/skills/script-mode";
import type {
  MoveSkillBrought,
  MoveSkillCheck,
  MoveSkillChosen,
  MoveSkillsChecked,
} from "@ombrelay/types/desktop/move-skills";
import type { SkillRefusalCode } from "@ombrelay/types/desktop/skills";
import { makeTemporaryFolder } from "./disk.ts";
import { importSkill } from "./import-skill.ts";
import { type JudgedSkill, judgeSkillFolder } from "./judge-folder.ts";
import { findSkillFolder } from "./local-skills.ts";
import type { SkillsFolder } from "./skills-folder.ts";

/** `own` is the folder of the member's skill of the same name. */
type Judgement = { refusal: SkillRefusalCode } | { judged: JudgedSkill; own: string | undefined };
/**
 * `name` is the skill's name in the bundle, which callers use to choose it. The name from SKILL.md
 * is in `judged` and may differ.
 */
type Verdict = { name: string; fingerprint: string } & Judgement;

/** What each skill would become. Nothing is written to the member's skills. */
export async function checkMoveSkills(
  zip: Buffer,
  folder: SkillsFolder,
): Promise<MoveSkillsChecked> {
  const read = bundleSkills(zip);
  if ("error" in read) return { skills: [], unreadable: read.archive };
  return await inScratch(read.skills, folder, async (verdicts) => ({
    skills: await mapBounded(verdicts, checkOf),
  }));
}

/** One skill's failure stops none of the others. */
export async function bringInMoveSkills(
  zip: Buffer,
  chosen: readonly MoveSkillChosen[],
  folder: SkillsFolder,
) {
  const read = bundleSkills(zip);
  // An unreadable bundle counts as one without skills, so each chosen item finds no verdict and
  // comes back as "changed".
  return await inScratch("error" in read ? [] : read.skills, folder, async (verdicts) => {
    const brought: MoveSkillBrought[] = [];
    // Items are brought in one after another, so the results keep the order of `chosen`.
    for (const item of chosen) {
      brought.push(
        await bringIn(
          item,
          verdicts.find(({ name }) => name === item.name),
          folder,
        ),
      );
    }
    return brought;
  });
}

async function checkOf({ name, fingerprint, ...judgement }: Verdict): Promise<MoveSkillCheck> {
  if ("refusal" in judgement)
    return { name, fingerprint, description: null, status: "refused", ...judgement };
  const { judged, own } = judgement;
  const check = { name, fingerprint, description: skillDescription(judged.content) };
  if (!own) return { ...check, status: "new" };
  // Both folders are compared on disk, so this must run while the temporary folder still exists.
  return {
    ...check,
    status: (await holdSameSkill(own, judged.sourceDir)) ? "already_in_brivane" : "replaces",
  };
}

async function bringIn(
  { name, fingerprint, replace }: MoveSkillChosen,
  verdict: Verdict | undefined,
  folder: SkillsFolder,
): Promise<MoveSkillBrought> {
  // A refusal's other fields, such as a path, are passed on beside the reason. Without a refusal
  // the reason is "failed".
  const notBrought = ({ code, ...where }: SkillRefusalCode = { code: "failed" }) =>
    ({ name, ok: false, reason: code, ...where }) as const;
  // The fingerprint ties the choice to the content that was checked: if a file in the bundle
  // differs now, the skill is left out. A missing verdict fails here too, since undefined equals
  // no fingerprint text.
  if (verdict?.fingerprint !== fingerprint) return notBrought({ code: "changed" });
  if ("refusal" in verdict) return notBrought(verdict.refusal);
  try {
    const { sourceDir } = verdict.judged;
    const { ok, refusal } = await importSkill({ sourceDir, folder, overwrite: replace === true });
    return ok
      ? { name: verdict.judged.name, ok, replaced: verdict.own !== undefined }
      : notBrought(refusal);
  } catch (error) {
    console.warn("[move-skills] a skill could not be brought in:", messageOf(error));
    return notBrought();
  }
}

/** Lays the skills out in a temporary folder, which lasts as long as the work, and judges them. */
async function inScratch<Result>(
  skills: readonly BundledSkill[],
  folder: SkillsFolder,
  work: (verdicts: Verdict[]) => Result | Promise<Result>,
): Promise<Result> {
  // The member's folder is ensured first, because its path is needed to look up skills of the same
  // name while judging.
  const ownSkills = await folder.ensure();
  const scratch = await makeTemporaryFolder("brivane-move-skills-");
  const names = new Set<string>();

  async function judge(skill: BundledSkill, place: string): Promise<Judgement> {
    // A skill with a link is refused before any of its files are written.
    if (skill.link) return { refusal: refusalCode(skill.link) };
    // Writing fails where two of its paths are one name on this disk.
    const judged = await writeSkill(skill, place)
      .then(() => judgeSkillFolder(place))
      .catch((error) => {
        // A full disk says nothing about the skill.
        if (isDiskFull(error)) throw error;
      });
    if (judged && "failure" in judged)
      return { refusal: judged.failure.refusal ?? { code: "no_skill_md" } };
    // Skills go by the name in SKILL.md, so a second folder with that name would replace the first.
    if (!judged || names.has(judged.name)) return { refusal: { code: "same_name" } };
    // A name is claimed once its skill has passed, so a refused skill doesn't block a later one of
    // the same name.
    names.add(judged.name);
    return { judged, own: await findSkillFolder([ownSkills], judged.name) };
  }

  try {
    const verdicts: Verdict[] = [];
    // Sorting makes the outcome independent of the order in the zip, so checking and bringing in
    // settle a name clash alike. If `fresh` and `twin` both name themselves "fresh", `fresh` wins
    // each time.
    for (const skill of skills.toSorted((a, b) => byCodeUnits(a.name, b.name))) {
      // The running number gives each skill a parent of its own, so folder names that differ in
      // letter case alone can't collide on disk.
      const judgement = await judge(skill, join(scratch, `${verdicts.length}`, skill.name));
      // The digest is taken from the bundle's bytes, not from the disk, so refused skills get a
      // fingerprint as well.
      const fingerprint = await digestFiles(skill.files, ({ bytes }) => bytes);
      verdicts.push({ name: skill.name, fingerprint, ...judgement });
    }
    // Awaiting keeps the temporary folder until the work is done, since the verdicts' `sourceDir`
    // paths point into it.
    return await work(verdicts);
  } finally {
    await removeRetrying(scratch);
  }
}

async function writeSkill({ files }: BundledSkill, place: string) {
  for (const { path, bytes } of files) {
    await mkdir(dirname(join(place, path)), { recursive: true });
    // On a disk that ignores letter case, `Run.sh` and `run.sh` are one file. The "wx" flag makes
    // the second write fail instead of silently replacing the first.
    await writeFile(join(place, path), bytes, { flag: "wx", mode: modeOfSkillFile(bytes) });
  }
}
