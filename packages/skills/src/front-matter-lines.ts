// Reads a SKILL.md's front matter line by line. It needs no YAML parser, so the engine's plugins
// can bundle it. It understands what skills use: plain and quoted values, and block scalars.

const BLOCK = /^---[ \t]*\r?\n([\s\S]*?)\r?\n---[ \t]*(?:\r?\n|$)/;
const LINE_BREAK = /\r?\n/;

type Raw = string | null | undefined;

const withoutMark = (raw: Raw) => (raw ?? "").replace(/^\uFEFF/, "");

/** The text between the two lines of dashes; null when the text doesn't begin with such a block. */
export const frontmatterBlock = (raw: Raw): string | null =>
  BLOCK.exec(withoutMark(raw))?.[1] ?? null;

/** A line's key; none for a line that belongs to the value above it. */
function keyOf(line: string): string | undefined {
  const colon = line.indexOf(":");
  return colon < 1 || /^[ \t]/.test(line) ? undefined : line.slice(0, colon).trim();
}

/** The top-level keys in the order written. */
export function frontmatterKeys(raw: Raw): string[] | null {
  const lines = frontmatterBlock(raw)?.split(LINE_BREAK);
  return lines?.map(keyOf).filter((key) => key !== undefined) ?? null;
}

/** The value of the first line whose key is one of `keys`, in any letter case. */
export function frontmatterValue(raw: Raw, keys: readonly string[]): string | null {
  const wanted = keys.map((key) => key.toLowerCase());
  const lines = frontmatterBlock(raw)?.split(LINE_BREAK) ?? [];
  const at = lines.findIndex((line) => wanted.includes(keyOf(line)?.toLowerCase() ?? ""));
  const line = lines[at];
  if (line === undefined) return null;
  const inline = line.slice(line.indexOf(":") + 1).trim();
  const below = indentedLines(lines.slice(at + 1));
  if (/^\|[+-]?$/.test(inline)) return below.join("\n").trim() || null;
  const isFolded = /^>[+-]?$/.test(inline);
  const text = [isFolded ? "" : inline, ...below].filter(Boolean).join(" ");
  return (isFolded ? onOneLine(text) : text.replace(/^(["'])(.*)\1$/s, "$2")) || null;
}

function indentedLines(following: string[]): string[] {
  const end = following.findIndex((line) => line.trim() && !/^[ \t]/.test(line));
  return following.slice(0, end < 0 ? undefined : end).map((line) => line.trim());
}

export const onOneLine = (text: string) => text.replace(/\s+/g, " ").trim();

/** The value on one line, cut at a word's end where one is near. */
export function clampDescription(value: string, limit = 180): string {
  const text = onOneLine(value);
  if (text.length <= limit) return text;
  const start = text.slice(0, limit);
  const space = start.lastIndexOf(" ");
  return `${start.slice(0, space > 0.6 * limit ? space : limit).trimEnd()}…`;
}

/** The first non-empty line of the instructions. */
export function firstBodyLine(raw: Raw): string | null {
  const lines = withoutMark(raw).replace(BLOCK, "").split(LINE_BREAK);
  const first = lines
    .map((line) => line.trim())
    .find((line) => line && line !== "---" && !line.startsWith("#"));
  return first?.replaceAll("`", "") ?? null;
}

/** The description shown on a skill's card. */
export function skillDescription(raw: Raw): string | null {
  const text = frontmatterValue(raw, ["description"]) ?? firstBodyLine(raw);
  return text ? clampDescription(text) : null;
}

export const skillName = (raw: Raw) => frontmatterValue(raw, ["name"]);

/** When to use the skill, under either key of an older form. */
export const skillTrigger = (raw: Raw) => frontmatterValue(raw, ["trigger", "when"]);
