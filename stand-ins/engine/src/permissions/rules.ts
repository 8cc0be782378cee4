/** Permission rules: the last matching rule wins. */

export type Action = "allow" | "ask" | "deny";
export type Rule = { permission: string; pattern: string; action: Action };

export function actionFor(rules: Rule[], permission: string, pattern: string): Action {
  const decides = rules.findLast(
    (rule) =>
      wildcardMatches(rule.permission, permission) && wildcardMatches(rule.pattern, pattern),
  );
  return decides?.action ?? "ask";
}

/** Whether a tool is kept from the model altogether, rather than refused call by call. */
export function isLeftOut(rules: Rule[], tool: string) {
  const last = rules.findLast((rule) => wildcardMatches(rule.permission, tool));
  return last?.action === "deny" && last.pattern === "*";
}

/** The rules of a configuration's `permission` block, in the order written. */
export function rulesOf(block: unknown): Rule[] {
  if (isAction(block)) return [{ permission: "*", pattern: "*", action: block }];
  if (typeof block !== "object" || block === null) return [];
  return Object.entries(block).flatMap(([permission, value]) => {
    const patterns = typeof value === "object" && value !== null ? value : { "*": value };
    return Object.entries(patterns)
      .filter((entry): entry is [string, Action] => isAction(entry[1]))
      .map(([pattern, action]) => ({ permission, pattern, action }));
  });
}

/** Rules that arrived in a request, or undefined when one of them is no rule. */
export function readRules(value: unknown): Rule[] | undefined {
  if (!Array.isArray(value)) return undefined;
  const isRule = (rule: Partial<Rule> | null) =>
    typeof rule?.permission === "string" &&
    typeof rule.pattern === "string" &&
    isAction(rule.action);
  if (!value.every(isRule)) return undefined;
  return value.map(({ permission, pattern, action }) => ({ permission, pattern, action }));
}

/**
 * `*` stands for any characters, slashes too, and `?` for one. A pattern that ends in a blank and
 * `*` also matches without that ending, so that "git status *" covers the bare command.
 */
export function wildcardMatches(pattern: string, text: string, platform = process.platform) {
  const read = (value: string) => {
    const slashed = value.replaceAll("\\", "/");
    return platform === "win32" ? slashed.toLowerCase() : slashed;
  };
  const [wanted, given] = [read(pattern), read(text)];
  return covers(wanted, given) || (wanted.endsWith(" *") && covers(wanted.slice(0, -2), given));
}

// Steps back to the latest star only, so no pattern takes more than length times length steps.
function covers(pattern: string, text: string) {
  let at = 0;
  let star = -1;
  let starText = 0;
  for (let i = 0; i < text.length; ) {
    if (pattern[at] === "*") {
      star = at++;
      starText = i;
    } else if (at < pattern.length && (pattern[at] === "?" || pattern[at] === text[i])) {
      at++;
      i++;
    } else if (star >= 0) {
      at = star + 1;
      i = ++starText;
    } else return false;
  }
  while (pattern[at] === "*") at++;
  return at === pattern.length;
}

function isAction(value: unknown): value is Action {
  return value === "allow" || value === "ask" || value === "deny";
}
