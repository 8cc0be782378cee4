/** The engine's built-in tools that need nothing but a folder. Those about chats stand with the chats. */
import { createApplyPatchTool } from "./apply-patch.ts";
import type { CheckedTool } from "./define.ts";
import { createEditTool } from "./edit.ts";
import { createGlobTool } from "./glob.ts";
import { createGrepTool } from "./grep.ts";
import { createPaths } from "./paths.ts";
import { createReadTool } from "./read.ts";
import { createShellTool, type ShellEnvironment } from "./shell.ts";
import { createTurns } from "./text-files.ts";
import { createWebFetchTool } from "./web-fetch.ts";
import { createWriteTool } from "./write.ts";

type Needs = {
  directory: string;
  /** What the programs that tools start are given. */
  environment: NodeJS.ProcessEnv;
  /** What plugins lay over it for each command. */
  shellEnvironment?: ShellEnvironment;
};

export function createBuiltInTools({
  directory,
  environment,
  shellEnvironment = async () => ({}),
}: Needs): CheckedTool[] {
  const paths = createPaths(directory);
  const inTurn = createTurns();
  return [
    createShellTool({ paths, environment, shellEnvironment }),
    createReadTool(paths),
    createWriteTool(paths, inTurn),
    createEditTool(paths, inTurn),
    createApplyPatchTool(paths, inTurn),
    createGlobTool(paths),
    createGrepTool(paths),
    createWebFetchTool(),
  ];
}
