// A published page can't reach Google Fonts, so its references become the page library's fonts.
import { type BundleFont, fontStylesheetOf } from "@ombrelay/page-library/fonts";
import { createFontChoice, type Renames, renameFamilies, renameInScript } from "./families.ts";
import {
  FONT_HOSTS,
  familiesOfImport,
  familiesOfLink,
  googleStylesheets,
  IMPORT_RULE,
  isConnectionHint,
  LINK,
} from "./references.ts";

/** Any kind but "css" is HTML. */
type File = { kind: string; text: string };
type Choice = ReturnType<typeof createFontChoice>;

/** How a replacement is written, so that it doesn't break what surrounds it. */
type Syntax = { double: string; single: string; newLine: string };

const IN_MARKUP: Syntax = { double: '"', single: "'", newLine: "\n" };
/** In a script the reference stands in a string, whose kind of quotes is unknown. */
const IN_SCRIPT: Syntax = { double: "\\u0022", single: "\\u0027", newLine: "\\n" };

const COMMENT_OR_SCRIPT = /<!--.*?(?:-->|$)|(<script\b[^>]*>?)(.*?)(?=<\/script|$)/gis;
const TEMPLATE_TYPE = /\btype\s*=\s*["']?text\/(?!javascript)/i;
const STYLE = /(<style\b.*?(?=<\/style>|$))|(\sstyle\s*=\s*)(?:"([^"]*)"|'([^']*)')/gis;

/** Returns the texts of a page's files, in their order. */
export function rewriteGoogleFonts(files: readonly File[]): string[] {
  const texts = files.map(({ text }) => text);
  if (!texts.some((text) => FONT_HOSTS.test(text))) return texts;
  const choice = createFontChoice(texts);
  // Every rename is known first: a stylesheet may come before the page that asks for its fonts.
  for (const families of googleStylesheets(texts.join("\n"))) choice.fontsFor(families);
  return files.map(({ kind, text }) =>
    kind === "css"
      ? renameFamilies(replaceReferences(text, choice, IN_MARKUP), choice.renames, "'")
      : rewriteHtml(text, choice),
  );
}

function rewriteHtml(html: string, choice: Choice): string {
  const rewrite = (text: string, syntax: Syntax) =>
    renameInStyles(replaceReferences(text, choice, syntax), choice.renames, syntax);
  const pieces: string[] = [];
  let from = 0;
  for (const { 1: tag, 2: body = "", index } of html.matchAll(COMMENT_OR_SCRIPT)) {
    if (!tag || TEMPLATE_TYPE.test(tag)) continue;
    const start = index + tag.length;
    const script = renameInScript(rewrite(body, IN_SCRIPT), choice.renames, IN_SCRIPT.single);
    pieces.push(rewrite(html.slice(from, start), IN_MARKUP), script);
    from = start + body.length;
  }
  return pieces.join("") + rewrite(html.slice(from), IN_MARKUP);
}

function replaceReferences(text: string, { fontsFor }: Choice, { double, newLine }: Syntax) {
  const pathOf = (font: BundleFont) => `/a/lib/v2/${fontStylesheetOf(font)}`;
  const written = (families: string[] | undefined, write: (path: string) => string) =>
    families && fontsFor(families).map(pathOf).map(write).join(newLine);
  const link = (path: string) => `<link rel="stylesheet" href="${path}">`.replaceAll('"', double);
  const rule = (path: string) => `@import url(${path});`;
  return text
    .replace(
      LINK,
      (tag) => written(familiesOfLink(tag), link) ?? (isConnectionHint(tag) ? "" : tag),
    )
    .replace(IMPORT_RULE, (...match) => written(familiesOfImport(match), rule) ?? match[0]);
}

function renameInStyles(html: string, renames: Renames, { single }: Syntax): string {
  if (renames.size === 0) return html;
  return html.replace(STYLE, (_, element?: string, name = "", inDouble?: string, inSingle = "") => {
    if (element) return renameFamilies(element, renames, single);
    if (inDouble !== undefined) return `${name}"${renameFamilies(inDouble, renames, single)}"`;
    return `${name}'${renameFamilies(inSingle, renames, "&quot;")}'`;
  });
}
