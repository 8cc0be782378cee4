// The other assistant nests collections and documents ("boards/b1/cards/c2"), while the cloud has flat,
// named collections. A pattern such as "boards/*/cards" stands for one of those.

/** Each person's own data lies below "data/users/" and their id. */
export const USER_DATA_PATTERN = "data/users/*";
const USER_DATA = "user_data";

/** One collection's name in a path, by the rule of the bridge script that runs in the page. */
const SEGMENT = /^[\w\-.~:+@]{1,200}$/;
const COLLECTION = /^[a-z][a-z0-9_]{0,63}$/;

/** The pattern of a collection's path; undefined when the path isn't one. */
export function patternOf(segments: readonly string[]): string | undefined {
  if (segments[0] === "data" && segments[1] === "users" && segments.length >= 3)
    return USER_DATA_PATTERN;
  const isValid =
    segments.length % 2 === 1 && namesIn(segments).every((name) => SEGMENT.test(name));
  return isValid
    ? segments.map((segment, at) => (at % 2 === 0 ? segment : "*")).join("/")
    : undefined;
}

const namesIn = (segments: readonly string[]) => segments.filter((_, at) => at % 2 === 0);

export function brivaneNameFor(pattern: string): string {
  if (pattern === USER_DATA_PATTERN) return USER_DATA;
  // An ordinary collection under the name of the private one would bring its own rule along.
  if (COLLECTION.test(pattern) && pattern !== USER_DATA) return pattern;
  const name = namesIn(pattern.split("/"))
    .join("_")
    .toLowerCase()
    .replace(/[^a-z0-9_]/g, "_")
    .replace(/^(?![a-z])/, "c_");
  return `${name.slice(0, 59)}_${hash4(pattern)}`;
}

/** djb2 in its XOR form. The bridge script computes the same for a pattern that isn't in its table. */
function hash4(text: string): string {
  let hash = 5381;
  for (let at = 0; at < text.length; at++) hash = (Math.imul(hash, 33) ^ text.charCodeAt(at)) >>> 0;
  return hash.toString(36).padStart(4, "0").slice(-4);
}

const PATH_CALL = /\.(collection|doc)\(\s*(?:"([^"\r\n]*)"|'([^'\r\n]*)'|`([^`]*)`)/g;

/** The patterns of the paths that the page's code spells out. */
export function patternsInCode(code: string): string[] {
  return [...code.matchAll(PATH_CALL)].flatMap(([, method, ...quoted]) => {
    // A computed part may be an id, never a collection's name: a NUL passes as the one and not the other.
    const segments = quoted
      .join("")
      .replace(/\$\{[^}]*\}?/g, "\0")
      .split("/");
    return patternOf(method === "doc" ? segments.slice(0, -1) : segments) ?? [];
  });
}
