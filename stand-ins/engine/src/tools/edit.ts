/*
 * Replaces a piece of text in one existing file. After the questions about the folder and the file
 * are answered, the file is read, changed in memory and written back within one turn. A
 * replacement that can't be made throws before the write, with a message that tells the model what
 * to do differently.
 */
import { dirname } from "node:path";
import { z } from "zod";
import { defineTool } from "./define.ts";
import type { Paths } from "./paths.ts";
import { readText, type Turns, writeText } from "./text-files.ts";

export const createEditTool = (paths: Paths, inTurn: Turns) =>
  defineTool({
    name: "edit",
    description:
      "Replaces a piece of text in a file. oldString must stand in the file exactly as given, blanks and line breaks included, and only once, unless replaceAll is set. Leave out the line numbers that read shows.",
    input: z.object({
      filePath: z.string().min(1).describe("The path of the file"),
      oldString: z.string().min(1).describe("The text to replace"),
      newString: z.string().describe("The text to put in its place"),
      replaceAll: z.boolean().optional().describe("Replace it wherever it stands"),
    }),
    async run({ filePath, oldString, newString, replaceAll }, context) {
      const path = paths.locate(filePath);
      await paths.askForFolder(dirname(path), context);
      await context.ask({ permission: "edit", patterns: [path], always: ["*"] });
      // Reading and writing share one turn, because the whole file is written back: a change that
      // landed between the two would be lost.
      return inTurn(async () => {
        context.abort.throwIfAborted();
        const before = await readText(path);
        if (before === undefined) {
          throw new Error(`${path} doesn't exist. Use write to create a file.`);
        }
        await writeText(path, replaceText(before, oldString, newString, replaceAll));
        return {
          title: paths.nameOf(path),
          output: `Changed ${path}.`,
        };
      });
    },
  });

function replaceText(text: string, old: string, now: string, everywhere = false): string {
  if (old === now) throw new Error("oldString and newString are the same: nothing would change.");
  if (!text.includes(old) && text.includes("\r\n") && !old.includes("\r")) {
    // The model writes plain line breaks; the file keeps its own.
    const [asThere, asWanted] = [old, now].map((part) => part.replace(/\r?\n/g, "\r\n"));
    // The second call finds its text at once, so it can't come back here. In "a\r\nb\r\n",
    // replacing "a\nb" by "c\nd" gives "c\r\nd\r\n". If the converted text is missing too, the
    // error below speaks of the text as it was given.
    if (text.includes(asThere!)) return replaceText(text, asThere!, asWanted!, everywhere);
  }
  // Split and join take both strings literally; String.replace would read "$&" in the new text as
  // the match. One hit makes two pieces, so the count is one less.
  const pieces = text.split(old);
  const found = pieces.length - 1;
  if (found === 0) throw new Error(`oldString isn't in the file.${hintFor(text, old)}`);
  if (found > 1 && !everywhere) {
    throw new Error(
      `oldString stands in the file ${found} times. Give more of the text around it, or set replaceAll.`,
    );
  }
  return pieces.join(now);
}

/** Most misses are differences in whitespace, and the line tells the model where to look again. */
function hintFor(text: string, old: string) {
  const bare = (line: string) => line.replace(/\s+/g, "");
  const wanted = old.split("\n").map(bare).find(Boolean);
  const line = text.split("\n").findIndex((one) => bare(one) === wanted);
  return line < 0
    ? " Read the file again and copy the text from there."
    : ` Line ${line + 1} is like its first line: read it again and copy the text exactly.`;
}
