/*
 * Answers a path with what stands there: the sorted names of a folder, a file of a shown type as
 * an attachment, or the numbered lines of a text. Before the questions are asked, a call does no
 * more than stat the path. Text is streamed: linesOf makes shortened lines out of the chunks, and
 * readLines picks the wanted ones and stops at the limit of lines or bytes. A listing or text that
 * is cut short ends with the offset at which the next call goes on.
 */
import { createReadStream } from "node:fs";
import { open, readdir, readFile, stat } from "node:fs/promises";
import { basename, dirname } from "node:path";
import { z } from "zod";
import type { ToolResult } from "../tool.ts";
import { defineTool } from "./define.ts";
import { MAX_ANSWER_BYTES, MAX_ANSWER_LINES } from "./long-answers.ts";
import type { Paths } from "./paths.ts";
import { shownTypeOf } from "./shown-types.ts";

const MAX_LINE_LENGTH = 2_000;
const MAX_SHOWN_FILE_BYTES = 20_000_000;

export const createReadTool = (paths: Paths) =>
  defineTool({
    name: "read",
    description: `Reads a file, with a number before each line, or lists a folder. Answers at most ${MAX_ANSWER_LINES} lines a call; read on with offset.`,
    input: z.object({
      filePath: z.string().min(1).describe("The path of the file or folder"),
      offset: z.number().min(0).optional().describe("The number of the first line to read"),
      limit: z.number().min(1).optional().describe("How many lines to read"),
    }),
    async run({ filePath, offset, limit }, context) {
      const path = paths.locate(filePath);
      const found = await stat(path).catch(() => undefined);
      await paths.askForFolder(found?.isDirectory() ? path : dirname(path), context);
      await context.ask({ permission: "read", patterns: [path], always: ["*"] });
      // The neighbours' names are looked up only after both questions have passed, since they tell
      // what the folder holds.
      if (!found) throw new Error(`${path} doesn't exist.${await similarNames(path)}`);
      const title = paths.nameOf(path);
      if (found.isDirectory()) return { title, output: await listFolder(path, offset, limit) };
      // Reading a pipe or a device could wait without end.
      if (!found.isFile()) throw new Error(`${path} is no regular file.`);
      const type = shownTypeOf(path);
      // Decided before isBinary is asked, so a file of a shown type may hold zero bytes.
      if (type) return showFile(path, title, type, found.size);
      if (await isBinary(path)) throw new Error(`${path} isn't text, so it can't be read.`);
      return { title, output: await readLines(path, offset, limit, context.abort) };
    },
  });

async function readLines(path: string, offset = 1, limit = MAX_ANSWER_LINES, abort: AbortSignal) {
  const first = Math.max(1, Math.floor(offset));
  // The last line counts too: offset 11 with limit 5 reads 11 to 15.
  const last = first + Math.min(Math.floor(limit), MAX_ANSWER_LINES) - 1;
  const shown: string[] = [];
  let number = 0;
  let bytes = 0;
  for await (const line of linesOf(path, abort)) {
    number += 1;
    if (number < first) continue;
    const text = `${number}\t${line}`;
    bytes += Buffer.byteLength(text) + 1;
    // Tested on a line that exists, so a file that ends exactly at the last wanted line gets no
    // note. This line isn't shown, and its number is the offset to go on with, so nothing is
    // skipped or repeated. A shortened line takes some 6,000 bytes at most, so the first one fits
    // and each further call gets ahead.
    if (number > last || bytes > MAX_ANSWER_BYTES) {
      shown.push(`\n(The file goes on: read on with offset ${number}.)`);
      // Leaving the loop also ends the generator, which closes the file's stream.
      break;
    }
    shown.push(text);
  }
  if (shown.length > 0) return shown.join("\n");
  return number === 0 ? "(The file is empty.)" : `(The file has only ${number} lines.)`;
}

/** Lines cut to what is shown of them: a file of one endless line must not fill the memory. */
async function* linesOf(path: string, signal: AbortSignal) {
  let line = "";
  const whole = () => {
    const text = line.endsWith("\r") ? line.slice(0, -1) : line;
    return text.length > MAX_LINE_LENGTH ? `${text.slice(0, MAX_LINE_LENGTH)}…` : text;
  };
  for await (const chunk of createReadStream(path, { encoding: "utf8", signal })) {
    const pieces = (chunk as string).split("\n");
    // The first piece goes on with the line that the last chunk left open, and each later piece
    // begins a new one: the chunks "ab\nc" and "d\n" give "ab" and "cd".
    for (const [at, piece] of pieces.entries()) {
      if (at > 0) {
        yield whole();
        line = "";
      }
      // The two characters over the limit let whole tell a line that is too long from one of
      // exactly 2,000 with a carriage return behind it. What is kept of a line never passes 4,002
      // characters.
      if (line.length <= MAX_LINE_LENGTH) line += piece.slice(0, MAX_LINE_LENGTH + 2);
    }
  }
  // A break at the file's end leaves nothing here, so it doesn't count as one more empty line.
  if (line) yield whole();
}

async function listFolder(path: string, offset = 1, limit = MAX_ANSWER_LINES) {
  const entries = await readdir(path, { withFileTypes: true });
  const names = entries.map((entry) => (entry.isDirectory() ? `${entry.name}/` : entry.name));
  const first = Math.max(1, Math.floor(offset)) - 1;
  // Sorted before slicing, so that offsets mean the same names from call to call while the folder
  // stays as it is. With 5,000 names, offset 2001 shows 2,001 to 4,000 and the note says 4001.
  const shown = names.sort().slice(first, first + Math.min(limit, MAX_ANSWER_LINES));
  const next = first + shown.length + 1;
  if (names.length === 0) return "(The folder is empty.)";
  if (next <= names.length) shown.push(`\n(There are more: read on with offset ${next}.)`);
  return shown.join("\n");
}

async function showFile(path: string, title: string, mime: string, size: number) {
  if (size > MAX_SHOWN_FILE_BYTES) throw new Error(`${path} is too large to be shown.`);
  const url = `data:${mime};base64,${(await readFile(path)).toString("base64")}`;
  const answer: ToolResult = {
    title,
    output: `${path} is attached.`,
    attachments: [{ type: "file", mime, url, filename: basename(path) }],
  };
  return answer;
}

async function isBinary(path: string) {
  const file = await open(path);
  try {
    const { buffer, bytesRead } = await file.read(Buffer.alloc(8_192), 0, 8_192, 0);
    // Looks only at the bytes that were read: the rest of the buffer is zeros, which would make a
    // short text seem binary.
    return buffer.subarray(0, bytesRead).includes(0);
  } finally {
    await file.close();
  }
}

async function similarNames(path: string) {
  const wanted = basename(path).toLowerCase();
  const names = await readdir(dirname(path)).catch(() => []);
  const similar = names.filter((name) => {
    const known = name.toLowerCase();
    // Works both ways: "readme" finds "README.md", and "notes.txt.bak" finds "notes.txt".
    return known.includes(wanted) || wanted.includes(known);
  });
  return similar.length > 0 ? ` Its folder holds ${similar.slice(0, 3).join(", ")}.` : "";
}
