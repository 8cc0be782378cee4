// Takes the scripts meant for a compiler in the browser out of an HTML page, and puts the result in.

/** A comment is matched first, so that a script inside it stays where it is. */
const COMMENT_OR_SCRIPT = /<!--.*?-->|<script\b([^>]*)>(.*?)<\/script\s*>/gis;

const MARKED_TYPE = /\btype\s*=\s*["']?text\/(?:babel|jsx)\b/i;
const SOURCE = /\bsrc\s*=\s*(?:"([^"]*)"|'([^']*)'|([^\s>]+))/i;
const PLAY_CDN = /cdn\.tailwindcss\.com/i;
export const PLAY_CDN_CONFIG = /^\s*(?:window\.)?tailwind\.config\s*=(?!=)/;

const SHIMS = [
  /\/react(?:-dom)?(?:@[^/"'\s>]*)?\/umd\//i,
  /\/ajax\/libs\/react(?:-dom)?\//i,
  /@babel\/standalone|babel-standalone/i,
  PLAY_CDN,
];

/** Whether an address is one that a page with marked scripts loads, and the compiled script replaces. */
export const isShim = (address: string): boolean => SHIMS.some((shim) => shim.test(address));

export const isMarkedType = (type: string): boolean => /^text\/(?:babel|jsx)\b/i.test(type);

/** `line` is the one of the page on which the body begins. */
type MarkedScript = { body: string; line: number };

/** The marked scripts, and the page without them and without their shims. */
export function takeScripts(html: string) {
  const marked: MarkedScript[] = [];
  let usesPlayCdn = false;
  const rest = html.replace(COMMENT_OR_SCRIPT, (whole, attributes?: string, body = "", at = 0) => {
    if (attributes === undefined) return whole;
    if (MARKED_TYPE.test(attributes)) {
      marked.push({ body, line: linesOf(html.slice(0, at) + attributes) });
      return "";
    }
    const source = SOURCE.exec(attributes)?.slice(1).join("") ?? "";
    usesPlayCdn ||= PLAY_CDN.test(source);
    return isShim(source) || PLAY_CDN_CONFIG.test(body) ? "" : whole;
  });
  return { marked, rest, usesPlayCdn };
}

const linesOf = (text: string) => text.split("\n").length;

/** Where a line of the marked scripts' joined bodies stands in the page. */
export function lineInPage(marked: readonly MarkedScript[], joinedLine: number) {
  let first = 1;
  for (const { body, line } of marked) {
    const next = first + linesOf(body);
    if (joinedLine < next) return line + joinedLine - first;
    first = next;
  }
  return undefined;
}

export type Elements = { style: string; script: string };

/** Puts the style at the end of the head and the script at the end of the body. */
export function insertIntoPage(html: string, { style, script }: Elements) {
  const [head, body] = [closingTag(html, "head"), closingTag(html, "body")];
  const [first, second] = head <= body ? [style, script] : [script, style];
  const [early, late] = [Math.min(head, body), Math.max(head, body)];
  return html.slice(0, early) + first + html.slice(early, late) + second + html.slice(late);
}

/** Where the tag first stands outside comments and scripts, else the end of the text. */
function closingTag(html: string, name: string): number {
  const pattern = new RegExp(`${COMMENT_OR_SCRIPT.source}|(?<tag></${name}\\s*>)`, "gis");
  return html.matchAll(pattern).find(({ groups }) => groups?.tag)?.index ?? html.length;
}
