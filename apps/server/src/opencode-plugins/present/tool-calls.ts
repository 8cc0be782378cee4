// Extracts the paths from the agent's tool calls. An argument that isn't a string counts as absent.
import { lstatSync } from "node:fs";
import { resolve } from "node:path";
import { setImmediate as nextTurn } from "node:timers/promises";
import type { Environment } from "@ombrelay/foundation/process/environment-values";
import { isRecord } from "@ombrelay/foundation/values/plain-object";
import { isInside } from "../../core/added-folders/inside.ts";
import { createPlaceFinder } from "../../core/added-folders/real-place.ts";
import { shellPaths } from "./shell/named-paths.ts";
import { reachedPaths } from "./shell/reached-paths.ts";

/** The engine's hook before a tool runs: what it throws stops the call, and is what the model reads. */
export type BeforeToolCall = (
  input: { tool: string; sessionID?: string | undefined },
  output: { args: unknown },
) => Promise<void>;

export type Shell = {
  /** The member's home. */
  home: string;
  env: Environment;
};

export type ToolCall = Shell & {
  /** The folder that the chat works in. */
  directory: string;
  tool: string;
  sessionID?: string | undefined;
  args: unknown;
  /** The paths it names, as written; a shell command's in full. */
  paths: readonly string[];
  /** Where a shell command's recursive content searches start. */
  searched: readonly string[];
  /** Every real path that a path may refer to. */
  placesOf(path: string): Promise<string[]>;
};

/** Throws the sentence for the model when the call may not run. */
export type Guard = (call: ToolCall) => Promise<void>;

/** Reads a call once, for all its guards. */
export const readToolCall = (
  call: Pick<ToolCall, "tool" | "sessionID" | "args">,
  directory: string,
  shell: Shell,
): ToolCall => ({
  ...call,
  ...shell,
  directory,
  ...(call.tool === "bash"
    ? commandPaths(call.args, directory, shell)
    : { paths: filePaths(call.tool, call.args), searched: [] }),
  placesOf: createPlaceFinder(directory),
});

/** A command can name thousands of paths, so yield to the event loop after this many. */
const PATHS_A_TURN = 100;

/** Calls `judge` for every real path that the paths may refer to, in order. */
export async function judgePlaces(
  { placesOf }: Pick<ToolCall, "placesOf">,
  paths: readonly string[],
  judge: (place: string, path: string) => Promise<void> | void,
): Promise<void> {
  for (let at = 0; at < paths.length; at += PATHS_A_TURN) {
    if (at > 0) await nextTurn();
    const some = paths.slice(at, at + PATHS_A_TURN);
    const places = await Promise.all(some.map(placesOf));
    for (const [index, path] of some.entries()) {
      for (const place of places[index] ?? []) await judge(place, path);
    }
  }
}

export const WRITE_TOOLS: readonly string[] = ["write", "edit", "apply_patch"];
export const SEARCH_TOOLS: readonly string[] = ["list", "glob", "grep"];

export function stringArg(args: unknown, key: string): string | undefined {
  const value = isRecord(args) ? args[key] : undefined;
  return typeof value === "string" ? value : undefined;
}

const PATCH_HEADER = /^\*\*\* (Add File|Update File|Delete File|Move to):(.*)$/s;

/** The files a patch names, in its order. */
export function patchSteps(args: unknown) {
  const lines = (stringArg(args, "patchText") ?? "").split("\n");
  return lines.flatMap((line) => {
    const [, action = "", path = ""] = PATCH_HEADER.exec(line) ?? [];
    return path.trim() ? [{ action, path: path.trim() }] : [];
  });
}

/** The paths that a file tool is about to change, as written. */
export function changedPaths(tool: string, args: unknown): string[] {
  if (tool === "apply_patch") return patchSteps(args).map(({ path }) => path);
  const path = WRITE_TOOLS.includes(tool) && stringArg(args, "filePath");
  return path ? [path] : [];
}

/** The paths that a file tool reads or changes, as written. */
function filePaths(tool: string, args: unknown): string[] {
  if (tool !== "read" && !SEARCH_TOOLS.includes(tool)) return changedPaths(tool, args);
  const path = stringArg(args, tool === "read" ? "filePath" : "path");
  return path ? [path] : [];
}

/** The folder that a shell command runs in, as written. */
export const commandFolder = (args: unknown): string => stringArg(args, "workdir") || ".";

/** The paths that a shell command names or reaches. */
function commandPaths(args: unknown, directory: string, shell: Shell) {
  const command = stringArg(args, "command") ?? "";
  const folder = resolve(directory, commandFolder(args));
  const reading = { ...shell, folder, windows: process.platform === "win32" };
  const isOwn = (path: string) => isInside(directory, path);
  const isMissing = (path: string) => isOwn(path) && lookAt(path) === undefined;
  const { paths, names, searched } = reachedPaths(command, { ...reading, isMissing });
  // In the chat's own folder a bare name leads elsewhere only when it is a link.
  const leading = [...new Set(names)].filter(
    (path) => !isOwn(path) || lookAt(path)?.isSymbolicLink(),
  );
  return { paths: [...new Set([...shellPaths(command, reading), ...paths, ...leading])], searched };
}

function lookAt(path: string) {
  try {
    return lstatSync(path, { throwIfNoEntry: false });
  } catch {
    return undefined; // not a valid file name, for example one that is too long
  }
}
