// The icon set's index re-exports some 2,000 files, and loading them all takes many seconds. Where
// icons are only imported by name, the bundler gets the index cut down to those names.

/** From version 1 on it lacks the companies' logos, such as Github, which many components import. */
export const ICON_SET = "lucide-react";

const MENTION = new RegExp(`["'\`]${ICON_SET}["'\`]`, "g");
const NAMED_IMPORT = new RegExp(`\\bimport\\s*\\{([^}]*)\\}\\s*from\\s*["']${ICON_SET}["']`, "g");

/** The index with only the lines that `sources` need; whole when they might need any icon. */
export function cutIconIndex(index: string, sources: string): string {
  const lists = Array.from(sources.matchAll(NAMED_IMPORT), ([, list]) => list);
  const names = new Set(lists.join().match(/[\w$]+/g));
  if (lists.length !== sources.match(MENTION)?.length || names.has("icons")) return index;
  const isNeeded = (line: string) =>
    line.startsWith("export {") &&
    line.matchAll(/([\w$]+)(?=,| \})/g).some(([name]) => names.has(name));
  return [...index.split("\n").filter(isNeeded), "export {};"].join("\n");
}
