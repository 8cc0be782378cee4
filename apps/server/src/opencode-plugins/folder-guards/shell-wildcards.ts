// Which names a shell could fill in for the wildcards of a path.
import { wildcardMatches } from "../../core/engine-client/wildcards.ts";

const WILDCARD = /[*?[{]/;

export const hasWildcards = (path: string): boolean => WILDCARD.test(path);

/**
 * What a shell could fill in for the path's wildcards; undefined for a path without any. Make it once for
 * each path: a command may name thousands, and each is compared with dozens of places.
 */
export function wildcardsOf(path: string) {
  if (!hasWildcards(path)) return undefined;
  const isChoiceOfPaths = /\{[^{}]*[\\/]/.test(path);
  const spellings = (isChoiceOfPaths ? withoutBraces(path) : [path]).map((one) =>
    namesIn(one).map(segmentOf),
  );
  /** Whether the path could name the place, something in it or a parent of it. */
  const mayMeet = (place: string): boolean => {
    const names = namesIn(place);
    return spellings.some((segments) =>
      names.every((name, at) => segments[at]?.matches(name) !== false),
    );
  };
  return {
    mayMeet,
    /** Whether the path could name the place or something in it. */
    mayReach: (place: string): boolean =>
      namesIn(path).length >= namesIn(place).length && mayMeet(place),
    /**
     * Whether the path could name this very file. Here "**" stands for any number of folders, as some
     * shells read it; elsewhere that would refuse harmless searches. At the path's end it counts as "*",
     * or the opening of every doc comment would name every file.
     */
    mayNameFile: (file: string): boolean =>
      spellings.some((segments) => fillsIn(segments, namesIn(file))),
  };
}

type Segment = { text: string; matches(name: string): boolean };

function segmentOf(text: string): Segment {
  let choices: string[] | undefined;
  return {
    text,
    matches(name) {
      choices ??= withoutBraces(text);
      return choices.some((one) => nameMatches(name, one));
    },
  };
}

function fillsIn(segments: Segment[], names: string[]): boolean {
  /** How many names the segments so far may stand for. To try each way by itself could take hours. */
  let covered = new Set([0]);
  for (const [at, { text, matches }] of segments.entries()) {
    const isDeep = text === "**" && at < segments.length - 1;
    const next = new Set<number>();
    for (const count of covered) {
      const name = names[count];
      if (name === undefined) continue;
      if (matches(name)) next.add(count + 1);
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
  segmentOf(pattern).matches(name);

const namesIn = (path: string) => path.split(/[\\/]/).filter(Boolean);

function nameMatches(name: string, written: string) {
  if (!hasWildcards(written)) return name.toLowerCase() === written.toLowerCase();
  const pattern = written.replace(/\[[^\]]*\]/g, "?");
  // Shells match wildcards case-sensitively, while the disk may ignore the case of a plain name.
  const isExact = WILDCARD.test(pattern) && process.platform !== "win32";
  if (name.startsWith(".") && /^[*?]/.test(pattern)) return false; // wildcards skip hidden files
  return isExact
    ? wildcardMatches(name, pattern)
    : wildcardMatches(name.toLowerCase(), pattern.toLowerCase());
}

const MOST_SPELLINGS = 50;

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
