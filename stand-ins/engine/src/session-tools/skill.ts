/*
 * Offers skills by listing them in the tool's description, and answers one's text when it is
 * called by name. The list is made once, at creation, from the skills and rules passed in.
 */
import { z } from "zod";
import { actionFor, type Rule } from "../permissions/rules.ts";
import type { Setup } from "../setup/setup.ts";
import { defineTool } from "../tools/define.ts";

const input = z.object({ name: z.string().describe("The skill's name") });

/** Hands the model the text of a skill that it knows by name. */
export function createSkillTool({ skills }: Setup, rules: Rule[]) {
  // Filters the advertised list only: `run` searches all skills, so one without a description can
  // still be asked for by name.
  const offered = skills.filter(
    ({ name, description }) => description !== "" && actionFor(rules, "skill", name) !== "deny",
  );
  const list = offered.map(({ name, description }) => `- ${name}: ${description}`);
  return defineTool({
    name: "skill",
    description: `Answers the instructions of a skill. Read the one that fits before you begin. The skills:\n${list.join("\n") || "(none)"}`,
    input,
    async run({ name }, context) {
      const skill = skills.find((one) => one.name === name);
      if (!skill) throw new Error(`There is no skill "${name}".`);
      await context.ask({ permission: "skill", patterns: [name], always: [name] });
      return { title: name, output: skill.text };
    },
  });
}
