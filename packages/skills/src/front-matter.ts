// The YAML block at the start of a skill's, a command's or a plugin's Markdown file.
import { KIB } from "@ombrelay/foundation/values/amounts";
import { isRecord } from "@ombrelay/foundation/values/plain-object";
import { type Document, isMap, isNode, parse, parseDocument, stringify } from "yaml";

/**
 * No line folding, so that each value stays on its key's line, where the line-based reader expects
 * it.
 */
const WRITTEN = { lineWidth: 0 } as const;

/** Many times what any block needs. A few hundred thousand keys would take the parser minutes. */
const LONGEST_BLOCK = 64 * KIB;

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
  const data: unknown =
    block === undefined ? undefined : (parse(block, { logLevel: "error" }) ?? {});
  return isRecord(data) ? { data, body } : { data: {}, body: raw };
}

/** The start of the message about an invalid block. The rest of a parser's message quotes the file. */
export const frontmatterFault = (error: unknown): string =>
  String(error instanceof Error ? error.message : error).split("\n", 1)[0]!;

export const buildFrontmatter = (data: Record<string, unknown>): string =>
  fenced(stringify(data, WRITTEN));

const fenced = (yaml: string) => `---\n${yaml.trimEnd()}\n---\n`;

/**
 * The front matter of `text` with some values changed; an undefined one removes its key. All others
 * stay as their author wrote them: read and written anew, a version 1.10 would become 1.1.
 */
export function changeFrontmatter(text: string, changes: Record<string, unknown>): string {
  const document: Document = parseDocument(splitFrontmatter(text).block ?? "", {
    logLevel: "error",
    intAsBigInt: true,
  });
  const [error] = document.errors;
  if (error) throw error;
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
