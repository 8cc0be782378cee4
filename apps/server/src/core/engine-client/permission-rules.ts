// Evaluates permission rules as the engine does: the last matching rule wins.
import { isRecord } from "@ombrelay/foundation/values/plain-object";
import { wildcardMatches } from "./wildcards.ts";

type PermissionRule = { permission: string; pattern: string; action: string };

/**
 * The action that an agent's rules give for a permission and a pattern. On Windows the engine ignores
 * letter case, so there a rule about "*.env" also covers "KEYS.ENV".
 */
export function ruleAction(
  rules: readonly PermissionRule[],
  permission: string,
  pattern: string,
  platform: NodeJS.Platform = process.platform,
): string {
  const folded = (text: string) => (platform === "win32" ? text.toLowerCase() : text);
  const matches = (text: string, wanted: string) =>
    wildcardMatches(folded(text), folded(wanted)) ||
    // "git status *" also covers the bare command.
    (wanted.endsWith(" *") && wildcardMatches(folded(text), folded(wanted.slice(0, -2))));
  const last = rules.findLast(
    (rule) => matches(permission, rule.permission) && matches(pattern, rule.pattern),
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
