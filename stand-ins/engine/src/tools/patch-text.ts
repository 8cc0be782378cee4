/** The patch format of `apply_patch`: what a patch asks for, and a file's text after it. */

type Hunk = {
  /** A line after which to look, from behind `@@`. */
  anchor?: string;
  lines: { sign: " " | "-" | "+"; text: string }[];
  /** The hunk stands at the end of the file. */
  isLast?: boolean;
};

export type PatchStep =
  | { kind: "add"; path: string; text: string }
  | { kind: "delete"; path: string }
  | { kind: "update"; path: string; moveTo?: string; hunks: Hunk[] };

type Refuse = (fault: string) => Error;

/**
 * Reads the steps of a patch. Only a line that begins with a header names a file: plugins judge a
 * patch by these lines, so nothing else may reach one.
 */
export function readPatch(patch: string): PatchStep[] {
  const steps: PatchStep[] = [];
  for (const [index, line] of patch.split("\n").entries()) {
    const refuse: Refuse = (fault) => new Error(`Line ${index + 1} of the patch ${fault}.`);
    if (/^\*\*\* (Begin|End) Patch\s*$/.test(line)) continue;
    const header = /^\*\*\* (Add File|Update File|Delete File|Move to):(.*)$/s.exec(line);
    if (header) readHeader(steps, header[1]!, header[2]!.trim(), refuse);
    else readLine(steps.at(-1), line, refuse);
  }
  if (steps.length === 0) throw new Error("The patch names no file.");
  return steps;
}

function readHeader(steps: PatchStep[], word: string, path: string, refuse: Refuse) {
  if (!path) throw refuse("names no file");
  const step = steps.at(-1);
  if (word === "Add File") steps.push({ kind: "add", path, text: "" });
  else if (word === "Delete File") steps.push({ kind: "delete", path });
  else if (word === "Update File") steps.push({ kind: "update", path, hunks: [] });
  else if (step?.kind === "update") step.moveTo = path;
  else throw refuse("moves a file that no line before it updates");
}

function readLine(step: PatchStep | undefined, line: string, refuse: Refuse) {
  const isBlank = !line.trim();
  const text = line.slice(1).replace(/\r$/, "");
  if (step?.kind === "add" && line.startsWith("+")) step.text += `${text}\n`;
  else if (step?.kind === "update") readHunkLine(step.hunks, line, text, refuse);
  else if (!isBlank)
    throw refuse(step?.kind === "add" ? "must begin with +" : "belongs to no file");
}

function readHunkLine(hunks: Hunk[], line: string, text: string, refuse: Refuse) {
  if (line.startsWith("@@")) {
    hunks.push({ anchor: line.slice(2).trim() || undefined, lines: [] });
    return;
  }
  // The empty line before the next header, or at the patch's end, is the patch's own.
  if (!line.trim() && hunks.length === 0) return;
  if (hunks.length === 0) hunks.push({ lines: [] });
  const hunk = hunks.at(-1)!;
  const sign = line[0];
  if (/^\*\*\* End of File\s*$/.test(line)) hunk.isLast = true;
  else if (sign === "-" || sign === "+" || sign === " ") hunk.lines.push({ sign, text });
  else if (!line.trim()) hunk.lines.push({ sign: " ", text: "" });
  else throw refuse("must begin with a blank, + or -");
}

/** A file's text after the hunks. */
export function applyHunks(text: string, hunks: Hunk[]): string {
  const hasWindowsBreaks = text.includes("\r\n") && !/(^|[^\r])\n/.test(text);
  const lines = (hasWindowsBreaks ? text.replaceAll("\r\n", "\n") : text).split("\n");
  // A last line without a break stays without one.
  const end = lines.at(-1) === "" ? "\n" : "";
  if (end) lines.pop();
  let from = 0;
  for (const hunk of hunks.map(withoutLooseEnd)) {
    const before = hunk.lines.filter(({ sign }) => sign !== "+").map((line) => line.text);
    const at = placeOf(lines, hunk, before, from);
    let read = at;
    const after: string[] = [];
    for (const { sign, text } of hunk.lines) {
      if (sign === "+") after.push(text);
      else if (sign === " ") after.push(lines[read++]!);
      else read += 1;
    }
    lines.splice(at, before.length, ...after);
    from = at + after.length;
  }
  const changed = lines.length > 0 ? lines.join("\n") + end : "";
  return hasWindowsBreaks ? changed.replaceAll("\n", "\r\n") : changed;
}

/** Empty lines at a hunk's end are mostly the patch's own, to part it from the next header. */
function withoutLooseEnd(hunk: Hunk): Hunk {
  const last = hunk.lines.findLastIndex(({ sign, text }) => sign !== " " || text !== "");
  return { ...hunk, lines: hunk.lines.slice(0, last + 1) };
}

function placeOf(lines: string[], { anchor, isLast }: Hunk, before: string[], from: number) {
  let start = from;
  // Other patch formats have line numbers there, which say nothing about the text.
  if (anchor && !/^-\d/.test(anchor)) {
    start = lines.findIndex((line, index) => index >= from && line.trim() === anchor) + 1;
    if (start === 0) throw new Error(`The line "${anchor}" isn't in the file.`);
  }
  if (before.length === 0) return start > from && !isLast ? start : lines.length;
  const last = lines.length - before.length;
  for (const same of [isSame, isSameButEnd]) {
    for (let at = isLast ? Math.max(start, last) : start; at <= last; at += 1) {
      if (before.every((line, index) => same(lines[at + index]!, line))) return at;
    }
  }
  throw new Error(`These lines aren't in the file as the patch has them:\n${before.join("\n")}`);
}

const isSame = (line: string, wanted: string) => line === wanted;
const isSameButEnd = (line: string, wanted: string) => line.trimEnd() === wanted.trimEnd();
