// Reads single tags, and finds where skipped markup ends. Every search only moves forward.
import { decodeHtmlEntities } from "../html-entities.ts";

export type Tag = {
  /** In lower case. */
  name: string;
  closing: boolean;
  selfClosing: boolean;
  /** Only for the opening tags that the caller asked for. */
  attributes: Map<string, string> | undefined;
  /** The position just after the tag. */
  end: number;
};

const SLASH = 0x2f;
const EQUALS = 0x3d;
const GREATER = 0x3e;

const isBlank = (code: number) =>
  code === 0x20 || code === 0x0a || code === 0x09 || code === 0x0d || code === 0x0c;
const isLetter = (code: number) => (code | 0x20) >= 0x61 && (code | 0x20) <= 0x7a;

/** Whether the "<" at this position begins a tag. */
export function startsTag(html: string, at: number): boolean {
  const next = html.charCodeAt(at + 1);
  return isLetter(next === SLASH ? html.charCodeAt(at + 2) : next);
}

/** The position after the next `mark`, or the end of the page. */
export function after(html: string, mark: string, from: number): number {
  const at = html.indexOf(mark, from);
  return at === -1 ? html.length : at + mark.length;
}

/** Reads the tag whose "<" is at `start`. One that never ends takes the rest of the page. */
export function readTag(html: string, start: number, keeps?: (name: string) => boolean): Tag {
  const closing = html.charCodeAt(start + 1) === SLASH;
  const nameStart = start + (closing ? 2 : 1);
  let at = wordEnd(html, nameStart, SLASH, SLASH);
  const name = html.slice(nameStart, at).toLowerCase();
  const attributes = !closing && keeps?.(name) ? new Map<string, string>() : undefined;
  let selfClosing = false;
  while (at < html.length) {
    const code = html.charCodeAt(at);
    if (code === GREATER) return { name, closing, selfClosing, attributes, end: at + 1 };
    if (code === SLASH) selfClosing = html.charCodeAt(at + 1) === GREATER;
    at = code === SLASH || isBlank(code) ? at + 1 : readAttribute(html, at, attributes);
  }
  return { name, closing, selfClosing, attributes, end: html.length };
}

/** Returns the position after the attribute. */
function readAttribute(html: string, start: number, kept: Map<string, string> | undefined) {
  const nameEnd = wordEnd(html, start + 1, SLASH, EQUALS);
  let end = blanksEnd(html, nameEnd);
  let [valueStart, valueEnd] = [end, end];
  if (html.charCodeAt(end) === EQUALS) {
    valueStart = blanksEnd(html, end + 1);
    const quote = html[valueStart];
    if (quote === '"' || quote === "'") {
      valueEnd = html.indexOf(quote, ++valueStart);
      if (valueEnd === -1) valueEnd = html.length;
      end = valueEnd + 1;
    } else {
      valueEnd = end = wordEnd(html, valueStart, GREATER, GREATER);
    }
  }
  if (!kept) return end;
  const name = html.slice(start, nameEnd).toLowerCase();
  if (kept.has(name)) return end;
  kept.set(name, decodeHtmlEntities(html.slice(valueStart, valueEnd), { attribute: true }));
  return end;
}

/** The position of the next blank, ">" or one of the two given characters. */
function wordEnd(html: string, from: number, stop: number, otherStop: number): number {
  for (let at = from; at < html.length; at++) {
    const code = html.charCodeAt(at);
    if (code > GREATER) continue;
    if (code === GREATER || code === stop || code === otherStop || isBlank(code)) return at;
  }
  return html.length;
}

function blanksEnd(html: string, from: number): number {
  let at = from;
  while (isBlank(html.charCodeAt(at))) at++;
  return at;
}

/** The position after the first closing tag of an element whose content isn't markup. */
export function afterRawElement(html: string, { name, end }: Tag): number {
  const closingTag = new RegExp(`</${name}(?=[\\s/>])`, "gi");
  closingTag.lastIndex = end;
  return closingTag.test(html) ? after(html, ">", closingTag.lastIndex) : html.length;
}

/** The position after the matching closing tag of an element that may hold others of its name. */
export function afterNestedElement(html: string, { name, end }: Tag): number {
  const sameName = new RegExp(`</?${name}(?=[\\s/>])`, "gi");
  sameName.lastIndex = end;
  for (let depth = 1; depth > 0; ) {
    const found = sameName.exec(html);
    if (!found) return html.length;
    const tag = readTag(html, found.index);
    if (tag.closing) depth--;
    else if (!tag.selfClosing) depth++;
    sameName.lastIndex = tag.end;
  }
  return sameName.lastIndex;
}
