/** The skills that the rail lists and runs. */

import { Refusal } from "../../service.ts";
import { type Capability, textResult } from "./capability.ts";
import { listFolder } from "./skill-files.ts";

/**
 * Keeps one list of skills and derives the index, the runnable capabilities and the downloadable
 * folders from it. Each of these reads the list when it is called, so what set puts in place shows
 * from the next call on. The capability name ties them together: a client finds it in the index,
 * runs the skill by it and asks for the folder with it.
 */
export const SKILL_INDEX_URI = "skill://index.json";
const SCHEMA = "https://schemas.agentskills.io/discovery/0.2.0/schema.json";

export type RailSkill = {
  name: string;
  description: string;
  /** "skill:" and the name unless given. */
  capability?: string;
  /** The SKILL.md without its front matter. */
  instructions?: string;
  /** The files beside its SKILL.md, by their paths. With them, its answer names a digest. */
  files?: Record<string, string>;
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

const WITH_FILES: RailSkill = {
  name: "expense-claim",
  description: "Fills in an expense claim.",
  capability: "plugin:handbook:expense-claim",
  instructions: "Run `scripts/rates.sh` for today's rates, then fill in `form.md`.",
  files: {
    "form.md": "Date:\nPurpose:\nAmount:\n",
    "scripts/rates.sh": '#!/bin/sh\necho "0.30 a kilometre"\n',
  },
  listed: { ...EXAMPLE.listed, title: "Expense claim" },
};

/** What the shared plugin "Word count" holds. */
const SHARED: RailSkill = {
  name: "word-count",
  description: "Counts words.",
  capability: "plugin:plugin-word-count:plugin-word-count-1",
  instructions: "Run `wc -w FILE`.",
  listed: {
    title: "Word count",
    pluginName: "Word count",
    provenance: {
      source: { kind: "member_plugin", ownerName: "Robin Example" },
      trust: "untrusted",
    },
  },
};

/**
 * Used for both the digest in a run's answer and the folder's listing, so the two digests agree
 * while the skill is unchanged. A "SKILL.md" among the files would replace the generated one.
 */
const contentsOf = (skill: RailSkill) => ({ "SKILL.md": skillMd(skill), ...skill.files });

/**
 * The default applies only where no capability is given: weekly-report becomes
 * "skill:weekly-report", while expense-claim keeps "plugin:handbook:expense-claim".
 */
const capabilityOf = ({ name, capability = `skill:${name}` }: RailSkill) => capability;

export function createSkills() {
  let skills: readonly RailSkill[] = [EXAMPLE, WITH_FILES, SHARED];
  return {
    set(next: readonly RailSkill[]) {
      skills = next;
    },

    // The listed fields are spread last, so one with the same name as a derived field wins.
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
        // Running a skill only returns its text; following the instructions is left to the client.
        run: () => ({
          ...textResult(skillMd(skill)),
          ...(skill.files && {
            _meta: { "brivane/skill-digest": listFolder(contentsOf(skill)).digest },
          }),
        }),
      })),

    /** The files of the skill that a request's query names. */
    folderOf(query: URLSearchParams) {
      // A skill without files is passed over, so its folder is a 404 even though it can be run.
      const found = skills.find(
        (one) => one.files && capabilityOf(one) === query.get("capability"),
      );
      if (!found) throw new Refusal(404, "not_found", "The rail has no files for this skill.");
      // "plugin:handbook:expense-claim" gives the plugin "handbook" and the skill "expense-claim".
      // A name of two parts, such as "skill:notes", gives "notes" for both.
      const [, plugin, skill = plugin] = capabilityOf(found).split(":");
      return { plugin, skill, contents: contentsOf(found) as Record<string, string> };
    },
  };
}

/**
 * JSON quoting keeps a colon, quote or line break in the description from breaking the front
 * matter. The name is written as it is.
 */
const skillMd = ({ name, description, instructions = "" }: RailSkill) =>
  `---\nname: ${name}\ndescription: ${JSON.stringify(description)}\n---\n\n${instructions}\n`;
