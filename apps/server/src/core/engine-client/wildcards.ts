/**
 * Whether the text fits the pattern of an engine's permission rule. On Windows the engine ignores
 * letter case, so there a rule about "*.env" also covers "KEYS.ENV".
 */
export function openCodeWildcardMatch(
  text: string,
  pattern: string,
  platform: NodeJS.Platform = process.platform,
): boolean {
  const folded = (one: string) => (platform === "win32" ? one.toLowerCase() : one);
  const matches = (wanted: string) => wildcardMatches(folded(text), folded(wanted));
  // "git status *" also covers the bare command.
  return matches(pattern) || (pattern.endsWith(" *") && matches(pattern.slice(0, -2)));
}

/**
 * Whether the whole text matches the pattern, where "*" matches any run of characters and "?" one.
 * Not a regular expression, which a pattern with many "*" would make backtrack forever.
 */
export function wildcardMatches(text: string, pattern: string): boolean {
  const [given, wanted] = [text.replaceAll("\\", "/"), pattern.replaceAll("\\", "/")];
  let at = 0;
  let next = 0;
  /** The last "*", and how far the text is taken to be covered by it. */
  let star = -1;
  let covered = 0;
  while (at < given.length) {
    if (wanted[next] === "*") {
      star = next;
      covered = at;
      next += 1;
    } else if (next < wanted.length && (wanted[next] === "?" || wanted[next] === given[at])) {
      at += 1;
      next += 1;
    } else if (star >= 0) {
      covered += 1;
      at = covered;
      next = star + 1;
    } else return false;
  }
  return /^\**$/.test(wanted.slice(next));
}
