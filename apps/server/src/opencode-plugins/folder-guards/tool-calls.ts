// Extracts the paths from the agent's tool calls. An argument that isn't a string counts as absent.
import { access } from "node:fs/promises";
import { dirname, resolve } from "node:path";
import { setImmediate as nextTurn } from "node:timers/promises";
import { pathOnDisk } from "@ombrelay/foundation/files/look-up";
import { pathRulesOf, withHome } from "@ombrelay/foundation/files/paths";
import type { Environment } from "@ombrelay/foundation/process/environment-values";
import { isRecord } from "@ombrelay/foundation/values/plain-object";
import { createInsideCheck, isInside } from "../../core/added-folders/inside.ts";
import { createPlaceFinder, isNetworkPath, lookOnce } from "../../core/added-folders/real-place.ts";
import { type FoundFile, fileAt, lookAt } from "./file-version.ts";
import { readCommand } from "./shell/reading.ts";

/** The engine's hook before a tool runs: what it throws stops the call, and is what the model reads. */
export type BeforeToolCall = (
  input: { tool: string; sessionID?: string | undefined },
  output: { args: unknown },
) => Promise<void>;

export type Shell = {
  /** The member's home. */
  home: string;
  env: Environment;
  /** Whether its commands are read as on Windows; by default, on Windows. */
  windows?: boolean;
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
  /** What it deletes, moves or renames. */
  gone: readonly string[];
  /** What it may write. */
  written: readonly string[];
  /** The files of which a file tool leaves nothing as it was. */
  replaced: readonly string[];
  /** The files that a shell command runs as programs. */
  started: readonly string[];
  /** Every real path that a path may refer to. */
  placesOf(path: string): Promise<string[]>;
  /** What is at a real path. All guards share one look, and one reading. */
  fileAt(place: string): Promise<FoundFile | undefined>;
};

/** Throws the sentence for the model when the call may not run. */
export type Guard = (call: ToolCall) => Promise<void>;

/** Reads a call once, for all its guards. */
export const readToolCall = async (
  call: Pick<ToolCall, "tool" | "sessionID" | "args">,
  directory: string,
  shell: Shell,
): Promise<ToolCall> => ({
  ...call,
  ...shell,
  directory,
  ...(call.tool === "bash"
    ? await readShellCall(call.args, directory, shell)
    : readFileCall(call.tool, call.args)),
  placesOf: createPlaceFinder(directory),
  fileAt: lookOnce((place) => fileAt(place, isInside(directory, place))),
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

/** Tells a call's answer from those of others that run at the same time. */
export const callKey = ({ tool, sessionID, args }: Pick<ToolCall, "tool" | "sessionID" | "args">) =>
  JSON.stringify([
    tool,
    sessionID,
    ...["workdir", "command", "filePath", "patchText"].map((key) => stringArg(args, key)),
  ]);

export const WRITE_TOOLS: readonly string[] = ["write", "edit", "apply_patch"];
export const SEARCH_TOOLS: readonly string[] = ["list", "glob", "grep"];

function stringArg(args: unknown, key: string): string | undefined {
  const value = isRecord(args) ? args[key] : undefined;
  return typeof value === "string" ? value : undefined;
}

const PATCH_HEADER = /^\*\*\* (Add File|Update File|Delete File|Move to):(.*)$/s;

/** The files a patch names, in its order. */
function patchSteps(args: unknown) {
  const lines = (stringArg(args, "patchText") ?? "").split("\n");
  return lines.flatMap((line) => {
    const [, action = "", path = ""] = PATCH_HEADER.exec(line) ?? [];
    return path.trim() ? [{ action, path: path.trim() }] : [];
  });
}

/** The paths that a file tool is about to change, as written. */
function changedPaths(tool: string, args: unknown): string[] {
  if (tool === "apply_patch") return patchSteps(args).map(({ path }) => path);
  const path = WRITE_TOOLS.includes(tool) && stringArg(args, "filePath");
  return path ? [path] : [];
}

const PATH_KEYS = new Map([
  ["bash", "workdir"],
  ...SEARCH_TOOLS.map((tool) => [tool, "path"] as const),
]);

/** The argument with the path of a tool, unless that is a patch. */
const pathKeyOf = (tool: string) => PATH_KEYS.get(tool) ?? "filePath";

/** Changes each path that a tool's arguments name, but not those in a shell command. */
export async function changePaths(
  { tool, args }: Pick<ToolCall, "tool" | "args">,
  change: (path: string) => Promise<string> | string,
): Promise<void> {
  if (!isRecord(args) || !["read", "bash", ...WRITE_TOOLS, ...SEARCH_TOOLS].includes(tool)) return;
  const [key, path] = [pathKeyOf(tool), stringArg(args, pathKeyOf(tool))];
  if (path) args[key] = await change(path);
  const patch = stringArg(args, "patchText");
  if (tool !== "apply_patch" || !patch) return;
  const lines = patch.split("\n").map(async (line) => {
    const path = PATCH_HEADER.exec(line)?.[2]?.trim();
    const changed = path && (await change(path));
    return changed ? line.replace(path, () => changed) : line;
  });
  args["patchText"] = (await Promise.all(lines)).join("\n");
}

/**
 * Spells the paths in a tool's arguments as the disk does. The engine opens them as written, and a
 * write would make a second file of the same name, or a folder named "~" in the member's project.
 */
export const spellAsOnDisk = (
  tool: string,
  args: unknown,
  directory: string,
  home: string,
): Promise<void> =>
  changePaths({ tool, args }, async (written) => {
    const path = withHome(written, home);
    if (isNetworkPath(path)) return path;
    const full = resolve(directory, path);
    const onDisk = await pathOnDisk(full);
    return onDisk === full ? path : onDisk;
  });

export function readFileCall(tool: string, args: unknown) {
  const written = changedPaths(tool, args);
  const path = stringArg(args, pathKeyOf(tool));
  const reads = tool === "read" || SEARCH_TOOLS.includes(tool);
  let updated: string | undefined;
  const gone = (tool === "apply_patch" ? patchSteps(args) : []).flatMap(({ action, path }) => {
    if (action === "Update File") updated = path;
    if (action === "Delete File") return [path];
    return action === "Move to" && updated ? [updated] : [];
  });
  const paths = reads ? (path ? [path] : []) : written;
  const updates = patchSteps(args).filter(({ action }) => action === "Update File");
  const edited = tool === "edit" ? written : updates.map(({ path }) => path);
  const replaced = written.filter((path) => !edited.includes(path));
  return { paths, searched: [], gone, written, replaced, started: [] };
}

/** The folder that a shell command runs in, as written. */
export const commandFolder = (args: unknown): string => stringArg(args, "workdir") || ".";

async function readShellCall(args: unknown, directory: string, shell: Shell) {
  const { windows = process.platform === "win32" } = shell;
  const folder = pathRulesOf(windows ? "win32" : "linux").resolve(directory, commandFolder(args));
  const isOwn = createInsideCheck([directory]);
  const isMissing = (path: string) => isOwn(path) && lookAt(path) === undefined;
  const command = stringArg(args, "command") ?? "";
  const reach = readCommand(command, { ...shell, folder, windows }, isMissing);
  const either = [...reach.either].map(async ([path, pieces]) =>
    (await namesSomething(path)) ? [path] : pieces,
  );
  const paths = [...reach.paths, ...(await Promise.all(either)).flat()];
  // In the chat's own folder a bare name leads elsewhere only when it is a link.
  const isLeading = (path: string) => !isOwn(path) || lookAt(path)?.isSymbolicLink();
  return {
    paths: [...new Set([...paths, ...[...reach.names].filter(isLeading)])],
    searched: [...reach.searched],
    gone: [...reach.gone],
    written: [...reach.written],
    replaced: [],
    started: [...reach.started],
  };
}

/** Whether the path exists, or would lie in a folder that exists. */
async function namesSomething(path: string) {
  if (isNetworkPath(path)) return true;
  const looks = [path, dirname(path)].map((one) =>
    access(one).then(
      () => true,
      () => false,
    ),
  );
  return (await Promise.all(looks)).includes(true);
}
