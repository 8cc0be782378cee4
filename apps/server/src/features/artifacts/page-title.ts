// A page's title, as a browser's tab would show it. The scan reads the page once from left to right:
// a single pattern for the whole element would backtrack for minutes on a page of unclosed tags.
import { basename } from "node:path";
import { cutAt } from "@ombrelay/foundation/values/cut";
import { TITLE_MAX_CHARS } from "@ombrelay/types/artifacts";
import { decodeHtmlEntities } from "./html-entities.ts";

export function pageTitle(html: string): string | null {
  const title = decodeHtmlEntities(titleInner(html) ?? "")
    .replace(/\s+/g, " ")
    .trim();
  return title ? cutAt(title, TITLE_MAX_CHARS) : null;
}

/** The page's own title, else the name of its file or folder. */
export const artifactTitle = (html: string, filePath: string): string =>
  pageTitle(html) ?? cutAt(basename(filePath), TITLE_MAX_CHARS);

/** A comment, a title, or an element in which a title isn't the page's. */
const OPENING = /<!--|<(title|svg|math|script|style|template|textarea|noscript|xmp)(?=[\s/>])/gi;

/** The elements that may hold others of their own kind. */
const NESTING = ["svg", "math", "template"];

type Span = { start: number; end: number };

function titleInner(html: string): string | undefined {
  for (let at = 0; ; ) {
    const opening = search(html, OPENING, at);
    if (!opening) return undefined;
    const name = opening.name?.toLowerCase();
    const ending = search(html, name ? />/g : /-->/g, opening.end);
    if (!ending) return undefined;
    at = ending.end;
    if (!name || (name !== "title" && html[ending.start - 1] === "/")) continue;
    const closing = closingTag(html, name, at);
    if (!closing) return undefined;
    if (name === "title") return html.slice(at, closing.start);
    at = closing.end;
  }
}

function closingTag(html: string, name: string, from: number): Span | undefined {
  if (!NESTING.includes(name)) return search(html, new RegExp(`</${name}\\s*>`, "gi"), from);
  const ownTag = new RegExp(`</?${name}(?=[\\s/>])`, "gi");
  for (let at = from, depth = 1; ; ) {
    const tag = search(html, ownTag, at);
    const ending = tag && search(html, />/g, tag.end);
    if (!tag || !ending) return undefined;
    at = ending.end;
    if (html[tag.start + 1] === "/") depth -= 1;
    else if (html[ending.start - 1] !== "/") depth += 1;
    if (depth === 0) return { start: tag.start, end: at };
  }
}

function search(html: string, pattern: RegExp, from: number) {
  pattern.lastIndex = from;
  const found = pattern.exec(html);
  return found ? { start: found.index, end: pattern.lastIndex, name: found[1] } : undefined;
}
