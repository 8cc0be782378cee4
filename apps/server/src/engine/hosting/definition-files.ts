// Agents and commands as the engine gets them. A colleague's archive may have brought them, so they
// can't lift what the member and the organisation decided.
import { readFile } from "node:fs/promises";
import { isRecord } from "@ombrelay/foundation/values/plain-object";
import { buildFrontmatter, parseFrontmatter } from "@ombrelay/skills/front-matter";
import { FREE_ENGINE_TOOLS } from "@ombrelay/types/mcp-tool-names";
import { repairCopy } from "../../agent/skills/commands.ts";
import { opensWithLanguage } from "../../agent/skills/walks.ts";
import { replaceFile } from "../../core/real-paths/replace-file.ts";

export async function commandMayStay(copy: string): Promise<boolean> {
  if (await opensWithLanguage(copy)) return false;
  await repairCopy(copy);
  return true;
}

/**
 * Leaves an agent's file no rule that allows what the member is asked about: the engine lays an agent's
 * own rules over all others. The file may forbid all tools and allow the free ones again: what the
 * organisation has switched off is refused at the call itself. The front matter is written anew, since
 * the engine may read more into it than we do.
 */
export async function limitAgent(copy: string): Promise<true> {
  if (!copy.endsWith(".md")) return true;
  const { data, body } = parseFrontmatter(await readFile(copy, "utf8"));
  const plain = Object.entries(data).filter(
    ([name, value]) => !/^permissions?$/i.test(name) && typeof value !== "object",
  );
  const head = {
    ...Object.fromEntries(plain),
    tools: limitedRules(data["tools"], FREE_ENGINE_TOOLS),
    permission: limitedRules(data["permission"], FREE_ENGINE_TOOLS),
  };
  await replaceFile(copy, `${buildFrontmatter(head)}\n${body.trimStart()}`);
  return true;
}

/**
 * The rules name an action for a whole permission, or for patterns within one. The older form switches
 * tools on, which allows them, or off. Those of the `free` permissions are left as they are.
 */
function limitedRules(rules: unknown, free: readonly string[] = []): unknown {
  if (!isRecord(rules)) return rules === "deny" || rules === false ? rules : undefined;
  const limited = Object.entries(rules).map(
    ([name, rule]) => [name, free.includes(name) ? rule : limitedRules(rule)] as const,
  );
  return Object.fromEntries(limited.filter(([, rule]) => rule !== undefined));
}
