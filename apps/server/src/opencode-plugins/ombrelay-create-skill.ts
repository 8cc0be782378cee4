// Lets the agent show a skill that it has drafted. The tool saves nothing: it keeps the draft's path
// with the call, the window shows a card for it, and only the member's Save installs it.
import { resolve } from "node:path";
import { isOrLiesIn } from "@ombrelay/foundation/files/paths";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { MAX_FILES, validateSkillDraft } from "@ombrelay/skills/draft-rules";
import { listFiles, type SkillDraftFile } from "@ombrelay/skills/folder-files";
import * as z from "zod";
import { keptScratchDirFor } from "../agent/environment/scratch-and-inbox.ts";
import { clashingPlugin, foldSkillName, railSkillNames } from "../agent/skills/names.ts";
import { realPathNow } from "../core/added-folders/real-place.ts";
import type { EngineClient, EnginePlugin, ToolContext } from "./engine-hooks.ts";
import { loadedSkillFolder } from "./loaded-skill-folder.ts";
import { callLocalServer } from "./loopback-call.ts";

/**
 * Milliseconds that reading the organisation's skill names may take. After that the draft is shown
 * without a word about clashes, so a slow server can't hold up the call.
 */
const CATALOGUE_MS = 10_000;
/** Of the files that a draft lacks. */
const LISTED = 20;

const ARGS = z.object({
  path: z.string().describe("The draft's folder: absolute, or relative to the scratch folder."),
});

/**
 * Built per scratch folder because the agent needs the real path in the text. The file limit comes
 * from the module that also validates drafts, so the two can't drift apart.
 */
const describe = (scratch: string) =>
  [
    "Shows the member a skill that you have drafted, for them to save. Use it when they want you to remember how to do something, or to change one of their skills.",
    `First write the draft as a folder named after the skill, in the scratch folder: ${scratch}`,
    "Its `SKILL.md` opens with a line `---`, then only `name` (kebab-case, the folder's name) and `description` (what the skill does and when to use it), then `---` and the instructions. Give the description as `description: >-` with the text indented on the next line, where it may hold colons and quotes.",
    "Write them as short steps for a reader who has not seen this chat. Put long references, templates and scripts in files beside it, and name them by relative paths.",
    "To change a skill, begin with a fresh copy of its whole folder: the member may have edited it since, and saving replaces all its files.",
    `No links, no secrets, no second SKILL.md, at most ${MAX_FILES} files. Call the tool again after each change.`,
  ].join("\n");

/** Without a scratch folder there is no desktop app that could save a draft, and so no tool. */
export const createSkill: EnginePlugin = async ({ client, directory }) => {
  const scratch = keptScratchDirFor(directory);
  if (!scratch) return {};
  return {
    tools: {
      create_skill: {
        description: describe(scratch),
        args: ARGS,
        // Parsing throws on a missing or non-text path, before any folder is looked at.
        execute: (args, context) => showDraft({ client, scratch }, ARGS.parse(args).path, context),
      },
    },
  };
};

type Needs = { client: EngineClient; scratch: string };

/**
 * Everything that can refuse the draft comes before the metadata is set, so a refused call leaves
 * no draft path behind for the window. Clashes and lost files refuse nothing: they only add
 * sentences to the answer.
 */
async function showDraft(
  { client, scratch }: Needs,
  path: string,
  context: ToolContext,
): Promise<string> {
  // The agent has just written that file, and often names it.
  const draftPath = resolve(scratch, path.replace(/[\\/]SKILL\.md$/, ""));
  // `resolve` lets an absolute path replace the scratch folder and lets ".." climb out of it, so
  // where the draft lies is checked only afterwards, with both paths brought to the same form.
  const [realScratch, real] = [realPathNow(scratch, "."), realPathNow(draftPath, ".")];
  // The second test turns away the scratch folder itself, which the first lets through. With /s as
  // scratch, /s/letters passes, /t fails the first test and /s the second.
  if (!isOrLiesIn(realScratch, real) || isOrLiesIn(real, realScratch)) {
    throw new Error(`A draft must be a folder inside ${scratch}; write the skill there.`);
  }
  const draft = await validateSkillDraft(real);
  if (!draft.ok) throw new Error(draft.error);
  const { name, description, files } = draft;
  // Needs the name that validation read from the draft, so it can't run earlier.
  const { isOrganisationName, isShared } = await othersNamed(name, context.abort);
  // The window gets only the organisation clash; a colleague's share is told to the agent alone,
  // in the answer below.
  context.metadata({ draftPath, name, description, isOrganisationName });
  const shown = `The draft at ${draftPath} is shown to the member. It is saved only when they press Save.`;
  const clash = `An organisation skill is already named ${name} and would be used in its place; suggest another name.`;
  const share =
    "A colleague shares a skill of this name. Once the draft is saved, theirs is no longer used, nor are its newer versions: tell the member, and suggest another name if they want both.";
  const lost = await filesLost(client, name, files);
  // An organisation clash hides the note on a share, since it already asks for another name. The
  // filter drops the `false` or `undefined` of notes that don't apply.
  return [shown, isOrganisationName ? clash : isShared && share, lost].filter(Boolean).join(" ");
}

/** Says what the skill has now and would lose, since saving replaces its whole folder. */
async function filesLost(client: EngineClient, name: string, draft: readonly SkillDraftFile[]) {
  const folder = await loadedSkillFolder(client, [name]);
  // This note is only a warning, so a folder that can't be listed counts as nothing to lose and
  // doesn't fail the call.
  const present = folder && (await listFiles(folder, { skipsLinks: true }).catch(() => {}));
  if (!present || "error" in present) return undefined;
  // Only paths are compared: a file whose text changed is not reported. If the skill has SKILL.md,
  // a.md and b.md and the draft has the first two, b.md is missing.
  const kept = new Set(draft.map((file) => file.path));
  const missing = present.files.filter(({ path }) => !kept.has(path));
  if (missing.length === 0) return undefined;
  // Quoted as JSON so that a path with a comma, space or line break still reads as one item. With
  // 23 missing files, 20 are listed, followed by "and 3 more".
  const listed = missing.slice(0, LISTED).map(({ path }) => JSON.stringify(path));
  const more = missing.length > LISTED ? ` and ${missing.length - LISTED} more` : "";
  return `The skill has files now that the draft lacks, and once saved it would be without them: ${listed.join(", ")}${more}. Unless the member wants that, copy them from ${folder} into the draft and show it again.`;
}

/** A catalogue that can't be read names nothing: the Skills list shows a clash later. */
async function othersNamed(name: string, stop: AbortSignal) {
  // Whichever comes first ends the read: the end of the agent's call or the time limit. Both land
  // in the `catch` below and so count as an empty catalogue.
  const signal = AbortSignal.any([stop, AbortSignal.timeout(CATALOGUE_MS)]);
  const read = await callLocalServer("/experimental/connect/skills", { signal }).catch(() => {});
  const { skills } = fieldsOf(read);
  const { org, shares } = railSkillNames(Array.isArray(skills) ? skills : []);
  // Shared names are folded on both sides, so two spellings that fold to the same name count as
  // one.
  return {
    isOrganisationName: clashingPlugin(name, org) !== null,
    isShared: shares.some((share) => foldSkillName(share.name) === foldSkillName(name)),
  };
}
