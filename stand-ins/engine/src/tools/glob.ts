/*
 * Finds files below a folder whose relative paths match a pattern. The walk supplies the files one
 * by one, matching ones are collected, and the list is then sorted by time of change and cut to
 * MAX_FILES. The count in the metadata is that of all matches, not of those shown.
 */
import { stat } from "node:fs/promises";
import { relative, sep } from "node:path";
import picomatch from "picomatch";
import { z } from "zod";
import { defineTool } from "./define.ts";
import type { Paths } from "./paths.ts";
import { filesBelow } from "./walk.ts";

const MAX_FILES = 100;

export const createGlobTool = (paths: Paths) =>
  defineTool({
    name: "glob",
    description:
      "Finds files by name. The pattern is matched against paths relative to the searched folder, for example `**/*.ts` or `src/**/*.{css,html}`. Answers full paths, the most recently changed first.",
    input: z.object({
      pattern: z.string().min(1).describe("The pattern that the paths must match"),
      path: z.string().optional().describe("The folder to search; without it the session's folder"),
    }),
    async run({ pattern, path }, context) {
      const root = paths.locate(path || ".");
      await paths.askForFolder(root, context);
      await context.ask({ permission: "glob", patterns: [pattern], always: ["*"] });
      // Pattern groups such as +(a|a) can take for ever to match.
      const matches = picomatch(pattern, { dot: true, noextglob: true });
      const found: string[] = [];
      for await (const file of filesBelow(root, context.abort)) {
        // Patterns are written with slashes, so on Windows "src\a.ts" is compared as "src/a.ts".
        if (matches(relative(root, file).split(sep).join("/"))) found.push(file);
      }
      // Sorting comes before the cut, so the newest of all matches are shown, not the first ones
      // the walk met. With 130 matches, 100 are listed and the note speaks of 30 more.
      const shown = (await newestFirst(found)).slice(0, MAX_FILES);
      const more = found.length - shown.length;
      return {
        title: pattern,
        output:
          shown.length === 0
            ? "No file matches."
            : `${shown.join("\n")}${more > 0 ? `\n\n(${more} more files match: use a narrower pattern or folder.)` : ""}`,
        metadata: { count: found.length },
      };
    },
  });

/**
 * Gathers all times first, since a sort can't wait for a file's time while it compares. It sorts
 * the given array itself and returns it.
 */
async function newestFirst(files: string[]) {
  const times = new Map<string, number>();
  await Promise.all(
    files.map(async (file) => {
      // A file may be gone again by now; it comes last.
      times.set(file, (await stat(file).catch(() => undefined))?.mtimeMs ?? 0);
    }),
  );
  return files.sort((a, b) => times.get(b)! - times.get(a)!);
}
