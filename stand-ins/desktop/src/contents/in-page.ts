import { createRequire } from "node:module";

/**
 * The source text of a function from "in-page/", to be run inside a page. Those files are loaded by
 * name, not imported, because they are type-checked against the DOM, in a project of their own.
 */
export function inPageSource(file: string, name: string): string {
  return String(createRequire(import.meta.url)(`../in-page/${file}.ts`)[name]);
}
