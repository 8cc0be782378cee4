/**
 * Whether the whole text matches the pattern, in which "*" stands for any run of characters and "?" for
 * one. No expression of the runtime's: a pattern of many "*" would keep that busy for ever.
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

export const hasWildcards = (path: string): boolean => /[*?[{]/.test(path);

/** Whether a shell could fill in the path's wildcards so that it names the place or something in it. */
export const mayReach = (path: string, place: string): boolean =>
  namesIn(path).length >= namesIn(place).length && mayMeet(path, place);

/** The same, also for a folder around the place. */
export function mayMeet(path: string, place: string): boolean {
  if (!hasWildcards(path)) return false;
  const names = namesIn(place);
  return namesIn(path)
    .slice(0, names.length)
    .every((written, at) => {
      const name = names[at] ?? "";
      const pattern = written.replace(/\[[^\]]*\]/g, "?").replace(/\{.*\}/g, "*");
      const isHidden = name.startsWith(".") && /^[*?]/.test(pattern); // wildcards pass these over
      return !isHidden && wildcardMatches(name, pattern);
    });
}

const namesIn = (path: string) => path.toLowerCase().split(/[\\/]/).filter(Boolean);
