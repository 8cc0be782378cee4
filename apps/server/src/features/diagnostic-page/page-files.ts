// Makes the page's texts from its files in `browser/`. `npm run build` bakes them in; only a run
// from sources reads them itself.
import { readFileSync } from "node:fs";
import nodeModules from "node:module";
import { join } from "node:path";

export type PageTexts = { html: string; css: string; js: string; icon: string };

const read = (name: string) => readFileSync(join(import.meta.dirname, "browser", name), "utf8");

export const readPageTexts = (): PageTexts => ({
  html: read("page.html"),
  css: read("page.css"),
  js: joinModules("main.ts"),
  icon: read("mark.svg"),
});

const IMPORT = /^import [^;]*? from "\.\/([^"]+)";/gm;

/**
 * Concatenates a module and all it imports into one script, each once and in dependency order. They
 * then share one scope, so their top-level names must be unique.
 */
function joinModules(name: string, joined = new Set<string>()): string {
  if (joined.has(name)) return "";
  joined.add(name);
  const text = read(name);
  const needed = Array.from(text.matchAll(IMPORT), ([, other = ""]) => joinModules(other, joined));
  // Not a named import: a built server never gets here, and its runtime may lack the function.
  const { stripTypeScriptTypes } = nodeModules;
  const own = stripTypeScriptTypes(text.replaceAll(IMPORT, "")).replaceAll(/^export /gm, "");
  // Types leave blanks behind.
  return needed.join("") + own.replaceAll(/[ \t]+$/gm, "").replaceAll(/\n{3,}/g, "\n\n");
}
