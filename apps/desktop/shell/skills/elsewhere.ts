// Skills that other apps keep on this computer. Their folders are only ever read.
import { readdir } from "node:fs/promises";
import { basename, join } from "node:path";
import { mapBounded } from "@ombrelay/foundation/async/map-bounded";
import { assertDriveAnswers } from "@ombrelay/foundation/files/patient-looks";
import { isReachableFolder } from "@ombrelay/foundation/files/reachable-folder";
import type { Roots } from "@ombrelay/foundation/layout/folder-layout";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { textFieldsOf } from "@ombrelay/foundation/values/texts";
import { SKILL_COPY_REFUSED, skillToCopy } from "@ombrelay/skills/copy-scan";
import { withRegularFile } from "@ombrelay/skills/regular-file";
import type { LocalSkill, SkillElsewhere, SkillWriteResult } from "@ombrelay/types/desktop/skills";
import { importSkill } from "./import-skill.ts";
import { byName, listSkillsInRoots } from "./local-skills.ts";
import type { SkillsFolder } from "./skills-folder.ts";
import { failed } from "./write-results.ts";

/**
 * An upper limit of 1 MiB, compared with the file's size before reading, so a huge manifest is not
 * loaded and parsed. A manifest of exactly 1,048,576 bytes still passes.
 */
const SYNCED_MANIFEST_MAX_BYTES = 1024 * 1024;
/** Every other source is the other app's own, which isn't the member's to take along. */
const OWN_SOURCES = ["custom", "plugin"];

/** The skills found under a name that the member doesn't have yet. */
export async function listSkillsElsewhere(
  roots: Roots,
  projectFolder: string,
): Promise<SkillElsewhere[]> {
  const { folders, projectRelative } = roots.files.skillsElsewhere;
  // An empty `projectFolder` ends the test before the disk is asked, and `inProject` then stays
  // empty.
  const isThere = projectFolder && (await isReachableFolder(projectFolder));
  const inProject = isThere ? projectRelative.map((path) => join(projectFolder, path)) : [];
  const [own, found, synced] = await Promise.all([
    listSkillsInRoots([roots.member.skills]),
    listSkillsInRoots([...folders, ...inProject]),
    syncedClaudeSkills(folders[0]!),
  ]);
  // Names settle who wins: the member's own skills hide both other lists, and a found skill hides
  // a synced one. With own {a}, found {a, b} and synced {b, c}, the result is b from found and c
  // from synced.
  const offered = withoutNamesOf(own, [...found, ...withoutNamesOf(found, synced)]).sort(byName);
  return mapBounded(offered, async ({ trigger, ...skill }) => {
    // A skill that can't be scanned is still listed; importing it reports the failure.
    const copy = await skillToCopy(skill.path, roots).catch(() => undefined);
    return copy && "refused" in copy ? { ...skill, refused: copy.refused } : skill;
  });
}

function withoutNamesOf(known: readonly LocalSkill[], skills: readonly LocalSkill[]) {
  const names = new Set(known.map(({ name }) => name));
  return skills.filter(({ name }) => !names.has(name));
}

/** The skills in each synced account's folder that its manifest marks as the member's own. */
async function syncedClaudeSkills(skillsFolder: string): Promise<LocalSkill[]> {
  const synced = join(skillsFolder, "synced");
  const skills = await mapBounded(await readdir(synced).catch(() => []), async (name) => {
    const account = join(synced, name);
    // A missing or unparsable manifest gives an empty set, so this account adds nothing while the
    // other accounts are still listed.
    const own = await syncedOwnNames(account).catch(() => new Set<string>());
    const listed = own.size > 0 ? await listSkillsInRoots([account]) : [];
    // The manifest's names are matched against folder names, not against the name written in
    // SKILL.md, which `describeSkill` prefers for `name`.
    return listed.filter(({ path }) => own.has(basename(path)));
  });
  return skills.flat();
}

async function syncedOwnNames(account: string): Promise<Set<string>> {
  const { skills } = await withRegularFile(join(account, "manifest.json"), async (file) => {
    const isTooLarge = (await file.stat()).size > SYNCED_MANIFEST_MAX_BYTES;
    // An oversized manifest reads as having no fields, so `skills` is undefined and no entry
    // counts as own.
    return isTooLarge ? {} : fieldsOf(JSON.parse(await file.readFile("utf8")));
  });
  const entries = Array.isArray(skills) ? skills.map((s) => textFieldsOf(s, "name", "source")) : [];
  // One malformed entry voids the whole manifest rather than just itself. The check also narrows
  // the type for the filter below.
  if (!entries.every((entry) => entry !== undefined)) return new Set();
  const own = entries.filter(({ source }) => OWN_SOURCES.includes(source));
  return new Set(own.map(({ name }) => name));
}

export async function importSkillElsewhere(
  found: string,
  { folder, roots }: { folder: SkillsFolder; roots: Roots },
): Promise<SkillWriteResult> {
  await assertDriveAnswers(found);
  // The folder is scanned again because it may have changed since it was listed. Here a scan that
  // throws rejects the call, while the listing swallows it.
  const copy = await skillToCopy(found, roots);
  if (!("refused" in copy))
    return importSkill({ sourceDir: copy.source, folder, overwrite: false });
  return failed(`${basename(found)} cannot be imported: ${SKILL_COPY_REFUSED[copy.refused]}.`);
}
