/** Which paths belong to a session's folder, and the question that any other one raises. */
import { existsSync } from "node:fs";
import { dirname, isAbsolute, join, relative, resolve, sep } from "node:path";
import type { ToolContext } from "../tool.ts";

export type Paths = ReturnType<typeof createPaths>;

export function createPaths(directory: string) {
  return {
    /** Reads a path exactly as written: the guards of plugins have judged this very text. */
    locate: (path: string) => resolve(directory, path),

    /** How a path is named to the member. */
    nameOf(path: string) {
      const way = relative(directory, path);
      return way && !leadsOut(way) ? way : path;
    },

    /** Asks about a folder outside the session's own; one inside passes. */
    async askForFolder(folder: string, context: ToolContext) {
      if (holds(directory, folder)) return;
      const repository = repositoryOf(directory);
      if (repository && holds(repository, folder)) return;
      const pattern = `${folder.replaceAll("\\", "/").replace(/\/+$/, "")}/*`;
      await context.ask({
        permission: "external_directory",
        patterns: [pattern],
        always: [pattern],
        metadata: { folder },
      });
    },
  };
}

const leadsOut = (way: string) => way === ".." || way.startsWith(`..${sep}`) || isAbsolute(way);

export const holds = (folder: string, path: string) => !leadsOut(relative(folder, path));

/** The nearest folder upwards that holds `.git`, which is a file in a linked work tree. */
export function repositoryOf(directory: string): string | undefined {
  for (let folder = directory; ; folder = dirname(folder)) {
    if (existsSync(join(folder, ".git"))) return folder;
    if (dirname(folder) === folder) return undefined;
  }
}
