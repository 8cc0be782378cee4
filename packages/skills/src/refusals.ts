// Why the app refuses a skill's files: a code that the window translates for the member, and an
// English sentence for the model and the log.
import { frontmatterValue } from "./front-matter-lines.ts";
import { isSkillMdName } from "./names.ts";

export type SkillRefusal = {
  code:
    | "link"
    | "second_skill_md"
    | "plain_opening"
    | "no_name"
    | "folder_name"
    | "no_skill_md"
    | "exists";
  /** The file it is about, relative to the skill's folder. */
  path?: string;
  error: string;
};

/** The part of a refusal that goes to the window. */
export type SkillRefusalCode = Pick<SkillRefusal, "code" | "path">;

export const refusalCode = ({ code, path }: SkillRefusal): SkillRefusalCode =>
  path === undefined ? { code } : { code, path };

/** A "hard" link is a file with a second name. */
export function linkRefusal(path: string, kind: "symbolic" | "hard"): SkillRefusal {
  const link = kind === "symbolic" ? "a symbolic link" : "a link to another file";
  const error = `\`${path}\` is ${link}; replace it with a real copy of the file or remove it.`;
  return { code: "link", path, error };
}

/** Refuses a second `SKILL.md`: the engine would take it for a skill of its own. */
export function secondSkillMdRefusal(paths: readonly string[]): SkillRefusal | null {
  const path = paths.find(
    (path) => path !== "SKILL.md" && isSkillMdName(path.split(/[\\/]/).at(-1) ?? ""),
  );
  if (path === undefined) return null;
  const error =
    `\`${path}\` is a second SKILL.md; a skill has one, at the top of its folder. ` +
    "Rename it (for example `reference.md`) or remove it.";
  return { code: "second_skill_md", path, error };
}

export function plainOpeningRefusal(text: string): SkillRefusal | null {
  if (/^\uFEFF?---\r?\n/.test(text)) return null;
  const error =
    "The first line of `SKILL.md` must be exactly `---`, with nothing after it: the engine reads " +
    "what follows the dashes as the language of the frontmatter, and runs some of them as code.";
  return { code: "plain_opening", error };
}

/**
 * Whether the first line has text after "---", which the engine takes for the name of a language.
 */
export function namesFrontmatterLanguage(text: string): boolean {
  const [first = ""] = text.replace(/^\uFEFF/, "").split("\n", 1);
  return first.startsWith("---") && first.slice(3).trim() !== "";
}

export function noNameRefusal(text: string): SkillRefusal | null {
  if (frontmatterValue(text, ["name"]) !== null) return null;
  const error =
    "`SKILL.md` has no `name` in its frontmatter, and the engine skips a skill without one; " +
    "add a line such as `name: weekly-report`.";
  return { code: "no_name", error };
}
