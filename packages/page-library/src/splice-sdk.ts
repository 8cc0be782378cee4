// Where a page gets its SDK. The console and the local preview follow this one rule, which reads only
// a document's first tokens.

export const PAGE_SDK_PATH = "/a/sdk/v2.js";

/** Inserts the SDK's script after the head start tag, else the html one, else the doctype. */
export function spliceSdk(html: string): string {
  const at = insertionPoint(html);
  return `${html.slice(0, at)}<script src="${PAGE_SDK_PATH}"></script>${html.slice(at)}`;
}

function insertionPoint(html: string): number {
  let point = html.startsWith("\uFEFF") ? 1 : 0;
  for (const opening of [/<!doctype/iy, /<html(?![a-z0-9-])/iy, /<head(?![a-z0-9-])/iy]) {
    opening.lastIndex = afterFiller(html, point);
    if (opening.test(html)) point = endOfTag(html, opening.lastIndex) ?? point;
  }
  return point;
}

/** Skips white space, comments and processing instructions, but none that is left open. */
function afterFiller(html: string, from: number): number {
  const filler = /[ \t\n\f\r]+|<!--.*?-->|<\?[^>]*>/sy;
  let at = from;
  for (filler.lastIndex = at; filler.test(html); ) at = filler.lastIndex;
  return at;
}

/** The position after the tag's ">". A quote opens a value only right after "=". */
function endOfTag(html: string, from: number): number | undefined {
  const token = />|=[ \t\n\f\r]*(["'])/g;
  token.lastIndex = from;
  for (let found = token.exec(html); found; found = token.exec(html)) {
    const quote = found[1];
    if (!quote) return token.lastIndex;
    const closing = html.indexOf(quote, token.lastIndex);
    if (closing < 0) return undefined;
    token.lastIndex = closing + 1;
  }
  return undefined;
}
