// The YAML block at the start of a skill's, a command's or a plugin's Markdown file.
import { isPlainObject } from "@ombrelay/foundation/values/plain-object";
import { type Document, isMap, isNode, parse, parseDocument, stringify } from "yaml";

/**
 * No line folding, so that each value stays on its key's line, where the line-based reader expects
 * it.
 */
const WRITTEN = { lineWidth: 0 } as const;

export type FrontMatter = { data: Record<string, unknown>; body: string };

/** The text between the two "---" lines, if it opens with them, and the text after them. */
export function splitFrontmatter(text: string) {
  const raw = text.replace(/^\uFEFF/, "");
  const found = /^---\r?\n([\s\S]*?)\r?\n---\r?\n?/.exec(raw);
  return { raw, block: found?.[1], body: raw.slice(found?.[0].length ?? 0) };
}

/**
 * The block's values and the text after it. A block without a mapping is ordinary text between two
 * horizontal rules. Throws the YAML parser's error for an invalid block.
 */
export function parseFrontmatter(text: string): FrontMatter {
  const { raw, block, body } = splitFrontmatter(text);
  const data: unknown =
    block === undefined ? undefined : (parse(block, { logLevel: "error" }) ?? {});
  return isPlainObject(data) ? { data, body } : { data: {}, body: raw };
}

/** The start of the parser's message for an invalid block. The rest of it quotes the file. */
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
