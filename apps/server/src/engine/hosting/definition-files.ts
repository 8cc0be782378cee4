// Agents and commands as the engine gets them. A colleague's archive may have brought them, so they
// can't lift what the member and the organisation decided.
import { readFile } from "node:fs/promises";
import { isRecord } from "@ombrelay/foundation/values/plain-object";
import { buildFrontmatter, parseFrontmatter } from "@ombrelay/skills/front-matter";
import { opensWithLanguage } from "../../agent/skills/walks.ts";
import { replaceFile } from "../../core/real-paths/replace-file.ts";

export const commandMayStay = async (copy: string) => !(await opensWithLanguage(copy));

/**
 * Leaves an agent's file only the rules that forbid something: the engine lays an agent's own rules over
 * all others. The front matter is written anew, since the engine may read more into it than we do.
 */
export async function limitAgent(copy: string): Promise<true> {
  if (!copy.endsWith(".md")) return true;
  const { data, body } = parseFrontmatter(await readFile(copy, "utf8"));
  const plain = Object.entries(data).filter(
    ([name, value]) => !/^permissions?$/i.test(name) && typeof value !== "object",
  );
  const head = {
    ...Object.fromEntries(plain),
    tools: denialsIn(data["tools"]),
    permission: denialsIn(data["permission"]),
  };
  await replaceFile(copy, `${buildFrontmatter(head)}\n${body.trimStart()}`);
  return true;
}

/**
 * The rules name an action for a whole permission, or for patterns within one. The older form switches
 * tools on, which allows them, or off.
 */
function denialsIn(rules: unknown): unknown {
  if (!isRecord(rules)) return rules === "deny" || rules === false ? rules : undefined;
  const denials = Object.entries(rules).map(([name, rule]) => [name, denialsIn(rule)] as const);
  return Object.fromEntries(denials.filter(([, rule]) => rule !== undefined));
}
