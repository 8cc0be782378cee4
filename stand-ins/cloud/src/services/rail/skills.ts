/** The skills that the rail lists and runs. */
import { type Capability, textResult } from "./capability.ts";

export const SKILL_INDEX_URI = "skill://index.json";
const SCHEMA = "https://schemas.agentskills.io/discovery/0.2.0/schema.json";

export type RailSkill = {
  name: string;
  description: string;
  /** "skill:" and the name unless given. */
  capability?: string;
  /** The SKILL.md without its front matter. */
  instructions?: string;
  /** Further fields of its entry in the index, such as `title` and `provenance`. */
  listed?: Record<string, unknown>;
};

const EXAMPLE: RailSkill = {
  name: "weekly-report",
  description: "Writes the weekly report in the organisation's form.",
  instructions: "Begin with what was finished, then what is stuck, then next week's plan.",
  listed: {
    title: "Weekly report",
    pluginName: "Example Works handbook",
    provenance: { source: { kind: "organization_plugin" }, trust: "organization" },
  },
};

const capabilityOf = ({ name, capability = `skill:${name}` }: RailSkill) => capability;

export function createSkills() {
  let skills: readonly RailSkill[] = [EXAMPLE];
  return {
    set(next: readonly RailSkill[]) {
      skills = next;
    },

    index: () => ({
      $schema: SCHEMA,
      skills: skills.map((skill) => ({
        name: skill.name,
        type: "skill-md",
        description: skill.description,
        url: `skill://${skill.name}/SKILL.md`,
        capability: capabilityOf(skill),
        ...skill.listed,
      })),
    }),

    capabilities: (): Capability[] =>
      skills.map((skill) => ({
        name: capabilityOf(skill),
        description: skill.description,
        effect: "reads",
        run: () => textResult(skillMd(skill)),
      })),
  };
}

const skillMd = ({ name, description, instructions = "" }: RailSkill) =>
  `---\nname: ${name}\ndescription: ${JSON.stringify(description)}\n---\n\n${instructions}\n`;
