// Lets the agent show a skill that it has drafted. The tool saves nothing: it keeps the draft's path
// with the call, the window shows a card for it, and only the member's Save installs it.
import { resolve } from "node:path";
import { isOrLiesIn } from "@ombrelay/foundation/files/paths";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { MAX_FILES, validateSkillDraft } from "@ombrelay/skills/draft-rules";
import * as z from "zod";
import { clashingPlugin, railSkillNames } from "../agent/skills/names.ts";
import { realPathNow } from "../core/added-folders/real-place.ts";
import type { EnginePlugin, ToolContext } from "./engine-hooks.ts";
import { callLocalServer } from "./loopback-call.ts";
import { keptScratchDirFor } from "./present/scratch-and-inbox.ts";

const CATALOGUE_MS = 10_000;

const ARGS = z.object({
  path: z.string().describe("The draft's folder: absolute, or relative to the scratch folder."),
});

const describe = (scratch: string) =>
  [
    "Shows the member a skill that you have drafted, for them to save. Use it when they want you to remember how to do something, or to change one of their skills.",
    `First write the draft as a folder named after the skill, in the scratch folder: ${scratch}`,
    "Its `SKILL.md` opens with a line `---`, then only `name` (kebab-case, the folder's name) and `description` (what the skill does and when to use it), then `---` and the instructions. Give the description as `description: >-` with the text indented on the next line, where it may hold colons and quotes.",
    "Write them as short steps for a reader who has not seen this chat. Put long references, templates and scripts in files beside it, and name them by relative paths.",
    `No links, no secrets, no second SKILL.md, at most ${MAX_FILES} files. Call the tool again after each change.`,
  ].join("\n");

/** Without a scratch folder there is no desktop app that could save a draft, and so no tool. */
export const createSkill: EnginePlugin = async ({ directory }) => {
  const scratch = keptScratchDirFor(directory);
  if (!scratch) return {};
  return {
    tools: {
      create_skill: {
        description: describe(scratch),
        args: ARGS,
        execute: (args, context) => showDraft(scratch, ARGS.parse(args).path, context),
      },
    },
  };
};

async function showDraft(scratch: string, path: string, context: ToolContext): Promise<string> {
  // The agent has just written that file, and often names it.
  const draftPath = resolve(scratch, path.replace(/[\\/]SKILL\.md$/, ""));
  const [realScratch, real] = [realPathNow(scratch, "."), realPathNow(draftPath, ".")];
  if (!isOrLiesIn(realScratch, real) || isOrLiesIn(real, realScratch)) {
    throw new Error(`A draft must be a folder inside ${scratch}; write the skill there.`);
  }
  const draft = await validateSkillDraft(real);
  if (!draft.ok) throw new Error(draft.error);
  const { name, description } = draft;
  const isOrganisationName = await organisationHas(name, context.abort);
  context.metadata({ draftPath, name, description, isOrganisationName });
  const shown = `The draft at ${draftPath} is shown to the member. It is saved only when they press Save.`;
  if (!isOrganisationName) return shown;
  return `${shown} An organisation skill is already named ${name} and would be used in its place; suggest another name.`;
}

/** A catalogue that can't be read names nothing: the Skills list shows a clash later. */
async function organisationHas(name: string, stop: AbortSignal): Promise<boolean> {
  const signal = AbortSignal.any([stop, AbortSignal.timeout(CATALOGUE_MS)]);
  const read = await callLocalServer("/experimental/connect/skills", { signal }).catch(() => {});
  const { skills } = fieldsOf(read);
  return Array.isArray(skills) && clashingPlugin(name, railSkillNames(skills).org) !== null;
}
