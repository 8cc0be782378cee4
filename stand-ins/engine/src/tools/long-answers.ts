/**
 * A tool result that would fill the model's window is truncated; the whole text is saved in a file.
 */
import { randomUUID } from "node:crypto";
import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";

export const MAX_ANSWER_LINES = 2_000;
export const MAX_ANSWER_BYTES = 51_200;

/**
 * Allowance for notes such as "read on with offset 2001", so that they don't cause a second
 * truncation.
 */
const NOTE_LINES = 4;
const NOTE_BYTES = 1_024;

type Kept = "start" | "end";

/** The result as it is when it fits; else its start or end, and the path of the whole text. */
export async function fitAnswer(text: string, folder: string, kept: Kept = "start") {
  const shortened = shorten(text, kept);
  if (shortened === undefined) return text;
  await mkdir(folder, { recursive: true });
  const file = join(folder, `${Date.now()}-${randomUUID()}.txt`);
  await writeFile(file, text, { mode: 0o600 });
  const note = `(Only the ${kept} is shown. The whole answer is in ${file}: read it in pieces with offset and limit, or search it.)`;
  return kept === "start" ? `${shortened}\n\n${note}` : `${note}\n\n${shortened}`;
}

/** The part of a text that fits, or undefined when all of it does. */
function shorten(text: string, kept: Kept): string | undefined {
  const lines = text.split("\n");
  const hasFewLines = lines.length <= MAX_ANSWER_LINES + NOTE_LINES;
  if (hasFewLines && Buffer.byteLength(text) <= MAX_ANSWER_BYTES + NOTE_BYTES) return undefined;
  const part = kept === "start" ? lines.slice(0, MAX_ANSWER_LINES) : lines.slice(-MAX_ANSWER_LINES);
  return cutBytes(part.join("\n"), MAX_ANSWER_BYTES, kept);
}

function cutBytes(text: string, room: number, kept: Kept) {
  const bytes = Buffer.from(text);
  if (bytes.length <= room) return text;
  const part = kept === "start" ? bytes.subarray(0, room) : bytes.subarray(-room);
  // A character cut in half decodes to a replacement mark.
  return part.toString().replace(kept === "start" ? /\uFFFD+$/ : /^\uFFFD+/, "");
}
