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

const WILDCARD = /[*?[{]/;

export const hasWildcards = (path: string): boolean => WILDCARD.test(path);

/** Whether a shell could fill in the path's wildcards so that it names the place or something in it. */
export const mayReach = (path: string, place: string): boolean =>
  hasWildcards(path) && namesIn(path).length >= namesIn(place).length && mayMeet(path, place);

/** Like `mayReach`, but also true when the path could name a parent of the place. */
export function mayMeet(path: string, place: string): boolean {
  if (!hasWildcards(path)) return false;
  const names = namesIn(place);
  return withoutBraces(path).some((one) =>
    namesIn(one)
      .slice(0, names.length)
      .every((pattern, at) => nameMatches(names[at] ?? "", pattern)),
  );
}

/**
 * Whether a shell could fill in the path so that it names this very file. Here "**" stands for any
 * number of folders, as some shells read it; elsewhere that would refuse harmless searches. At the
 * path's end it counts as "*", or the opening of every doc comment would name every file.
 */
export function mayNameFile(path: string, file: string): boolean {
  if (!hasWildcards(path)) return false;
  const names = namesIn(file);
  return withoutBraces(path).some((one) => fillsIn(namesIn(one), names));
}

function fillsIn(patterns: string[], names: string[]): boolean {
  /** How many names the patterns so far may stand for. To try each way by itself could take hours. */
  let covered = new Set([0]);
  for (const [at, pattern] of patterns.entries()) {
    const isDeep = pattern === "**" && at < patterns.length - 1;
    const next = new Set<number>();
    for (const count of covered) {
      const name = names[count];
      if (name === undefined) continue;
      if (nameMatches(name, pattern)) next.add(count + 1);
      if (!isDeep) continue;
      next.add(count);
      for (let to = count; names[to]?.startsWith(".") === false; ) next.add(++to);
    }
    covered = next;
  }
  return covered.has(names.length);
}

/** Whether a shell could fill in the wildcards of one path segment so that it gives the name. */
export const matchesName = (pattern: string, name: string): boolean =>
  withoutBraces(pattern).some((one) => nameMatches(name, one));

const namesIn = (path: string) => path.split(/[\\/]/).filter(Boolean);

function nameMatches(name: string, written: string) {
  const pattern = written.replace(/\[[^\]]*\]/g, "?");
  // Shells match wildcards case-sensitively, while the disk may ignore the case of a plain name.
  const isExact = WILDCARD.test(pattern) && process.platform !== "win32";
  if (name.startsWith(".") && /^[*?]/.test(pattern)) return false; // wildcards skip hidden files
  return isExact
    ? wildcardMatches(name, pattern)
    : wildcardMatches(name.toLowerCase(), pattern.toLowerCase());
}

const MOST_SPELLINGS = 100;

/** Expands "{a,b}" into one path for each choice. Ranges and too many choices become "*". */
function withoutBraces(path: string): string[] {
  const spellings = [path];
  for (let at = 0; at < spellings.length; ) {
    const spelling = spellings[at] ?? "";
    const [whole, choices = ""] = /\{([^{}]*)\}/.exec(spelling) ?? [];
    if (whole === undefined) {
      at += 1;
      continue;
    }
    const all = choices.split(",");
    const isShort = all.length > 1 && all.length + spellings.length <= MOST_SPELLINGS;
    const chosen = isShort ? all : ["*"];
    spellings.splice(at, 1, ...chosen.map((choice) => spelling.replace(whole, () => choice)));
  }
  return spellings;
}
