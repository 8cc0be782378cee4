// Collects a page's tags and script texts in one pass from left to right, without building a tree.
import { after, readTag } from "../../reading/html-tags.ts";
import { isMarkedType } from "../compiler/html-scripts.ts";

/** The texts as their author wrote them: a compiled page also holds its libraries' code. */
export type PageInput = {
  pages: readonly string[];
  scripts: readonly string[];
  /** One page published alone, without the files beside it. */
  single?: boolean;
};

export type PageTag = { name: string; attributes: Map<string, string> };

/** Whether it was written for a compiler in the browser. */
export const isMarkedScript = ({ name, attributes }: PageTag): boolean =>
  name === "script" && isMarkedType(attributes.get("type") ?? "");

export type PageText = {
  /** A component file is a script without a page around it. */
  isComponent: boolean;
  tags: PageTag[];
  /** Whatever stands in script elements and files, and in inline handlers. */
  scripts: string[];
  /** Those of them that run. */
  programs: string[];
  /** Files and the pages' script elements that a browser runs as they are, with the text before each. */
  elements: { code: string; isModule: boolean; before: () => string }[];
  /** Whatever stands in style elements and attributes. */
  styles: string[];
  /** The addresses in the scripts' texts. */
  named: string[];
};

type Elements = Omit<PageText, "named">;

const RUNS = /^(?:module|(?:text|application)\/(?:x-)?(?:java|ecma|live|j)script\b.*)?$/i;

const isProgram = (tag: PageTag) =>
  isMarkedScript(tag) || RUNS.test((tag.attributes.get("type") ?? "").trim());

export function readPages({ pages, scripts }: PageInput): PageText {
  const text: Elements = {
    isComponent: pages.length === 0,
    tags: [],
    scripts: [...scripts],
    programs: [...scripts],
    // A page may load a file either way.
    elements: scripts.map((code) => ({ code, isModule: true, before: () => "" })),
    styles: [],
  };
  for (const page of pages) readPage(page, text);
  return { ...text, named: text.scripts.flatMap(quotedAddresses) };
}

/** A comment, tag or script that is left open ends the read. */
function readPage(page: string, text: Elements): void {
  const { tags, scripts, programs, elements, styles } = text;
  const opening = /<!--|<[a-z]/gi;
  for (let found = opening.exec(page); found; found = opening.exec(page)) {
    if (found[0] === "<!--") {
      opening.lastIndex = after(page, "-->", found.index + 2); // "<!-->" is a comment, too
      continue;
    }
    const { name, attributes = new Map(), end } = readTag(page, found.index, () => true);
    opening.lastIndex = end;
    // Most tags of a large table have no attributes, and tell nothing.
    if (attributes.size === 0 && !/^(?:form|script|style)$/.test(name)) continue;

    const tag = { name, attributes };
    tags.push(tag);
    const handlers = [...attributes].flatMap(([key, value]) => (/^on/.test(key) ? value : []));
    scripts.push(...handlers);
    programs.push(...handlers);
    styles.push(attributes.get("style") ?? "");
    if (name !== "script" && name !== "style") continue;

    const closing = new RegExp(`</${name}\\s*>`, "gi");
    closing.lastIndex = opening.lastIndex;
    const closed = closing.exec(page);
    const start = opening.lastIndex;
    const inner = page.slice(start, closed?.index);
    (name === "script" ? scripts : styles).push(inner);
    if (name === "script" && isProgram(tag)) {
      programs.push(inner);
      const isModule = /^module$/i.test(tag.attributes.get("type")?.trim() ?? "");
      if (!isMarkedScript(tag) && !tag.attributes.has("src"))
        elements.push({ code: inner, isModule, before: () => page.slice(0, start) });
    }
    if (!closed) return;
    opening.lastIndex = closing.lastIndex;
  }
}

/** Every text of a script that stands between two equal quotes and could be an address of code. */
function quotedAddresses(script: string): string[] {
  const found: string[] = [];
  // The closing quote is only looked at, since a scan can't tell it from the next opening one.
  for (const [, , word = ""] of script.matchAll(/(["'`])([^\s"'`]+)(?=\1)/g)) {
    if (/\/\/|\.[cm]?js/i.test(word)) found.push(word);
  }
  return found;
}
