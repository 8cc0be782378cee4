// The YAML block at the start of a skill's, a command's or a plugin's Markdown file.
import { KIB } from "@ombrelay/foundation/values/amounts";
import { isRecord } from "@ombrelay/foundation/values/plain-object";
import {
  type Document,
  isMap,
  isNode,
  isScalar,
  LineCounter,
  type ParsedNode,
  parseDocument,
  stringify,
  visit,
} from "yaml";
import { onOneLine } from "./front-matter-lines.ts";

/**
 * No line folding, so that each value stays on its key's line, where the line-based reader expects
 * it. Lists are written as `[a, b]`, as nearly all authors do.
 */
const WRITTEN = { lineWidth: 0, flowCollectionPadding: false } as const;

/** Many times what any block needs. */
const LONGEST_BLOCK = 64 * KIB;
/** Each line is then parsed by itself, too. */
const LONGEST_MENDED = 16 * KIB;

export type FrontMatter = { data: Record<string, unknown>; body: string };

/**
 * The text between the two "---" lines, if it opens with them, and the text after them. Throws for a
 * block that is too long to parse.
 */
export function splitFrontmatter(text: string) {
  const raw = text.replace(/^\uFEFF/, "");
  const found = /^---\r?\n([\s\S]*?)\r?\n---\r?\n?/.exec(raw);
  if ((found?.[1]?.length ?? 0) > LONGEST_BLOCK) throw new Error("It is longer than 64 KiB.");
  return { raw, block: found?.[1], body: raw.slice(found?.[0].length ?? 0) };
}

/**
 * The block's values and the text after it. A block without a mapping is ordinary text between two
 * horizontal rules. Throws for an invalid block.
 */
export function parseFrontmatter(text: string): FrontMatter {
  const { raw, block, body } = splitFrontmatter(text);
  const data = block === undefined ? undefined : valuesOf(block);
  return isRecord(data) ? { data, body } : { data: {}, body: raw };
}

/** What the block holds, which is a record when it is valid. Throws for text that isn't YAML. */
export function valuesOf(block: string): unknown {
  const document = parseBlock(block);
  // No reader looks for a key that is a list or a map, and turning many into texts takes seconds.
  visit(document, {
    Map(_, map) {
      map.items = map.items.filter(({ key }) => isScalar(key));
    },
  });
  return document.toJS() ?? {};
}

/**
 * Parses in time that grows only with the block's length, because anyone may have written it and this
 * thread also draws the windows.
 */
function parseBlock(block: string, { intAsBigInt = false } = {}): Document {
  const lineCounter = new LineCounter();
  const invalid = (fault: string, offset: number) => {
    const { line, col } = lineCounter.linePos(offset);
    // The block begins on the file's second line.
    return new Error(`${fault} at line ${line + 1}, column ${col}.`);
  };
  // The parser would compare each key with all others, and quote the block for each error.
  const options = { uniqueKeys: false, prettyErrors: false, intAsBigInt };
  const parse = (text: string, more = {}) =>
    withoutStackTraces(() => parseDocument(text, { ...options, ...more }));
  let document = parse(block, { lineCounter });
  const [error] = document.errors;
  if (error && block.length <= LONGEST_MENDED) document = parse(quoteUnreadable(block, parse));
  if (error && document.errors.length > 0) throw invalid(error.message, error.pos[0]);
  visit(document, {
    Map(_, { items }) {
      const keys = new Set();
      for (const { key } of items as { key: ParsedNode }[]) {
        const name = isScalar(key) ? key.value : key;
        if (keys.has(name)) throw invalid("Map keys must be unique", key.range[0]);
        keys.add(name);
      }
    },
  });
  return document;
}

/** A key at the margin with all the lines of its value. */
const ENTRY = /^[^\s-].*(?:\r?\n(?:[ \t-].*)?)*/gm;
const KEY_WITH_VALUE = /^([ \t]*(?:- +)?[\w-]+:[ \t]+)(\S.*)$/gm;
/** An entry of plain text, on its key's line or below it. */
const ENTRY_WITH_TEXT = /^([\w-]+:)\s+([^\s|>[{"'-][\s\S]*)$/;

/**
 * Front matter is written by hand, and other readers, the engine among them, take `hint: [a] [b]` and
 * `description: For letters: be brief` for the texts that they are meant to be. Only in an invalid
 * entry, since such a line of a longer text is no key.
 */
function quoteUnreadable(block: string, parse: (text: string) => Document): string {
  const isInvalid = (text: string) => parse(text).errors.length > 0;
  const quoteIn = (entry: string) => {
    const quoted = entry.replace(KEY_WITH_VALUE, (line, key: string, value: string) =>
      isInvalid(line) ? key + JSON.stringify(value.trimEnd()) : line,
    );
    if (!isInvalid(quoted)) return quoted;
    return entry.replace(
      ENTRY_WITH_TEXT,
      (_, key: string, text: string) => `${key} ${JSON.stringify(onOneLine(text))}\n`,
    );
  };
  return block.replace(ENTRY, (entry) => (isInvalid(entry) ? quoteIn(entry) : entry));
}

/** An invalid block can hold a fault at each character, and the traces take most of the time. */
function withoutStackTraces<Result>(work: () => Result): Result {
  const { stackTraceLimit } = Error;
  Error.stackTraceLimit = 0;
  try {
    return work();
  } finally {
    Error.stackTraceLimit = stackTraceLimit;
  }
}

export const buildFrontmatter = (data: Record<string, unknown>): string =>
  fenced(stringify(data, WRITTEN));

const fenced = (yaml: string) => `---\n${yaml.trimEnd()}\n---\n`;

/**
 * The front matter of `text` with some values changed; an undefined one removes its key. All others
 * stay as their author wrote them: read and written anew, a version 1.10 would become 1.1.
 */
export function changeFrontmatter(text: string, changes: Record<string, unknown>): string {
  const document = parseBlock(splitFrontmatter(text).block ?? "", { intAsBigInt: true });
  if (!isMap(document.contents)) document.contents = document.createNode({});
  for (const [key, value] of Object.entries(changes)) {
    if (value === undefined) document.delete(key);
    else document.set(key, value);
    // The line-based reader would take a comment on the value's line for part of the value.
    const written = document.get(key, true);
    if (isNode(written)) Object.assign(written, { comment: null, commentBefore: null });
  }
  return fenced(document.toString(WRITTEN));
}
