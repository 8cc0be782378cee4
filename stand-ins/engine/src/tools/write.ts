import { existsSync } from "node:fs";
import { dirname } from "node:path";
import { z } from "zod";
import { defineTool } from "./define.ts";
import type { Paths } from "./paths.ts";
import { type Turns, writeText } from "./text-files.ts";

export const createWriteTool = (paths: Paths, inTurn: Turns) =>
  defineTool({
    name: "write",
    description:
      "Writes a text file, with the folders it needs. A file that is there already is replaced whole: use edit to change a part of it.",
    input: z.object({
      filePath: z.string().min(1).describe("The path of the file"),
      content: z.string().describe("The whole text of the file"),
    }),
    async run({ filePath, content }, context) {
      const path = paths.locate(filePath);
      await paths.askForFolder(dirname(path), context);
      await context.ask({ permission: "write", patterns: [path], always: ["*"] });
      return inTurn(async () => {
        context.abort.throwIfAborted();
        const isThere = existsSync(path);
        await writeText(path, content);
        return {
          title: paths.nameOf(path),
          output: `${isThere ? "Replaced" : "Created"} ${path}.`,
        };
      });
    },
  });
