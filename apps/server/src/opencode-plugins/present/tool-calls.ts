// What a tool call of the agent says about paths. An argument that is no text counts as absent.
import { resolve } from "node:path";
import type { Environment } from "@ombrelay/foundation/environment-values";
import { isPlainObject } from "@ombrelay/foundation/plain-object";
import { shellPaths } from "./shell-paths.ts";

/**
 * The engine's hook before a tool runs: what it throws stops the call, and is what the model reads.
 * Guards of one call may share what they find out about its paths.
 */
export type BeforeToolCall = (
  input: { tool: string; sessionID?: string | undefined },
  output: { args: unknown },
  placesOf?: (path: string) => Promise<string[]>,
) => Promise<void>;

export const WRITE_TOOLS: readonly string[] = ["write", "edit", "apply_patch"];
export const SEARCH_TOOLS: readonly string[] = ["list", "glob", "grep"];

export function stringArg(args: unknown, key: string): string | undefined {
  const value = isPlainObject(args) ? args[key] : undefined;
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
export function filePaths(tool: string, args: unknown): string[] {
  const key = tool === "read" ? "filePath" : "path";
  if (tool !== "read" && !SEARCH_TOOLS.includes(tool)) return changedPaths(tool, args);
  const path = stringArg(args, key);
  return path ? [path] : [];
}

/** The folder that a shell command runs in, as written. */
export const commandFolder = (args: unknown): string => stringArg(args, "workdir") || ".";

/** The paths that a shell command names, in a plain reading and in a wary one. */
export function commandPaths(
  args: unknown,
  directory: string,
  { home, env }: { home: string; env: Environment },
): string[] {
  const command = stringArg(args, "command") ?? "";
  const folder = resolve(directory, commandFolder(args));
  const windows = process.platform === "win32";
  const reading = { folder, home, env, windows };
  const plain = shellPaths(command, reading);
  const wary = shellPaths(writtenOut(command, windows), { ...reading, warilyFrom: directory });
  return [...new Set([...plain, ...wary])];
}

/** The command in the spellings that the reader knows, without the letters Windows' shells drop. */
function writtenOut(command: string, windows: boolean) {
  const known = command
    .replace(/\$\(\s*pwd\s*\)|`\s*pwd\s*`|\/proc\/[^\s/]+\/cwd\b/g, "$PWD")
    .replace(/\$\{(\w+):?[-=][^{}]*\}/g, "${$1}")
    .replace(/\bfile:\/[^\s"'`]+/gi, pathOfAddress);
  return windows ? known.replace(/[\^`]/g, "") : known;
}

function pathOfAddress(address: string) {
  try {
    return decodeURIComponent(new URL(address).pathname);
  } catch {
    return address;
  }
}
