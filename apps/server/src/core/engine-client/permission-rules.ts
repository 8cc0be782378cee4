// Evaluates permission rules as the engine does: the last matching rule wins.
import { isRecord } from "@ombrelay/foundation/values/plain-object";
import { openCodeWildcardMatch, wildcardMatches } from "./wildcards.ts";

type PermissionRule = { permission: string; pattern: string; action: string };

/** The action that an agent's rules give for a permission and a pattern. */
export function ruleAction(
  rules: readonly PermissionRule[],
  permission: string,
  pattern: string,
  platform: NodeJS.Platform = process.platform,
): string {
  const last = rules.findLast(
    (rule) =>
      openCodeWildcardMatch(permission, rule.permission, platform) &&
      openCodeWildcardMatch(pattern, rule.pattern, platform),
  );
  return last?.action ?? "ask";
}

/** The rules for a tool in a configuration's `permission` block, as patterns with their actions. */
export function rulesFor(block: unknown, tool: string): [pattern: string, action: unknown][] {
  if (!isRecord(block)) return [];
  return Object.entries(block)
    .filter(([permission]) => wildcardMatches(tool, permission))
    .flatMap(([, rule]) => (isRecord(rule) ? Object.entries(rule) : [["*", rule]]));
}

/** Whether the engine leaves the tool out of what it offers the model. */
export function toolLeftOut(block: unknown, tool: string): boolean {
  const [pattern, action] = rulesFor(block, tool).at(-1) ?? [];
  return pattern === "*" && action === "deny";
}
