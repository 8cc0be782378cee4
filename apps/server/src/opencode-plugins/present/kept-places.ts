// In a folder that a member added to a chat, the agent may read, copy, create and change files. It
// may not delete, move or rename one, nor write where a file would later run by itself.
import { basename, dirname, join, relative } from "node:path";
import type { Environment } from "@ombrelay/foundation/process/environment-values";
import { isInsideFolder } from "../../core/added-folders/inside.ts";
import { keptRefusal } from "./refusals.ts";
import { readCommand } from "./shell/changes.ts";
import { asRun, asText } from "./shell/follow.ts";
import { shellPaths } from "./shell/named-paths.ts";
import { nothingFound } from "./shell/program-changes.ts";
import { placeOf, type Reading, TEMPORARY_FILE } from "./shell/values.ts";
import {
  changedPaths,
  commandFolder,
  judgePlaces,
  patchSteps,
  stringArg,
  type ToolCall,
} from "./tool-calls.ts";
import { mayMeet } from "./wildcards.ts";

type KeptCall = Pick<ToolCall, "tool" | "args" | "directory" | "home"> & {
  env?: Environment;
  windows?: boolean;
};

/** The paths that a call deletes or moves away, and those it writes. */
export function keptCall(call: KeptCall): { gone: string[]; written: string[] } {
  const { tool, args } = call;
  if (tool === "bash") return keptCommand(call);
  const written = changedPaths(tool, args);
  if (tool !== "apply_patch") return { gone: [], written };
  let updated: string | undefined;
  const gone = patchSteps(args).flatMap(({ action, path }) => {
    if (action === "Update File") updated = path;
    if (action === "Delete File") return [path];
    return action === "Move to" && updated ? [updated] : [];
  });
  return { gone, written };
}

function keptCommand({
  args,
  directory,
  home,
  env = {},
  windows = process.platform === "win32",
}: KeptCall) {
  const command = withTemporaryFiles(stringArg(args, "command") ?? "");
  const known = { ...env, ...variablesSetIn(command) };
  const chat: Reading = { folder: directory, home, env: known, windows };
  const folder = placeOf(commandFolder(args), chat);
  const reading = { ...chat, folder };
  const found = nothingFound();
  // A backtick begins a command in some shells and escapes a letter in others.
  for (const text of new Set([command.replaceAll("`", ";"), command.replaceAll("`", "")])) {
    for (const follow of [asRun, asText]) readCommand(text, reading, follow, found);
  }
  if (found.placeholder) found.gone.push(folder, ...shellPaths(command, reading));
  return { gone: [...new Set(found.gone)], written: [...new Set(found.written)] };
}

/** The command with a path in place of each "$(mktemp)", which makes a file of the command's own. */
const withTemporaryFiles = (command: string) =>
  command.replace(/\$\(\s*mktemp\b[^()]*\)|`\s*mktemp\b[^`]*`/g, () => TEMPORARY_FILE);

const SETS_VARIABLE =
  /(?<![\w$-])(\w+)=("[^"$`~]*"|'[^'~]*'|[^\s"'$`~;&|()<>]+)(?=[\s;&|)]|$)|\bfor\s+(\w+)\s+in\s+(\/[^\s"'$`;&|()<>]*)\s*[;\n]/g;

/** The variables that the command sets once, to a plain text: what it removes by them can be told. */
function variablesSetIn(command: string): Environment {
  const set = [...command.matchAll(SETS_VARIABLE)].map(
    ([, name = "", value = "", looped = "", items]) =>
      [name || looped, items ?? value.replace(/^(["'])(.*)\1$/s, "$2")] as const,
  );
  const changes =
    command.match(/\b\w+(?=\+?=)|(?<=\b(?:for|read|printf)\s[^;\n]{0,200})\b\w+/g) ?? [];
  const times = Map.groupBy(changes, (name) => name);
  return Object.fromEntries(set.filter(([name]) => times.get(name)?.length === 1));
}

/**
 * Refuses a call that would delete or move a file in an added folder, or write a protected place
 * there.
 */
export async function refuseKeptInAddedFolders(
  call: KeptCall & Pick<ToolCall, "placesOf">,
  addedFolders: readonly string[],
): Promise<void> {
  if (addedFolders.length === 0) return;
  const { gone, written } = keptCall(call);
  const { placesOf } = call;
  // Deleting a link removes the link itself, so check its own location as well as its target.
  const placesTaken = async (path: string) => {
    const itself = (await placesOf(dirname(path))).map((folder) => join(folder, basename(path)));
    return [...new Set([...(await placesOf(path)), ...itself])];
  };
  await judgePlaces({ placesOf: placesTaken }, gone, async (place) => {
    if (!isLockFile(place) && (await overlapsAny(addedFolders, place))) {
      throw new Error(keptRefusal(place, "gone"));
    }
  });
  await judgePlaces({ placesOf }, [...new Set([...written, ...gone])], async (place) => {
    for (const folder of addedFolders) {
      if (isKeptPlace(folder, place) && (await isInsideFolder(folder, place))) {
        throw new Error(keptRefusal(place, "settings"));
      }
    }
  });
}

async function overlapsAny(folders: readonly string[], place: string) {
  for (const folder of folders) {
    if (mayMeet(place, folder)) return true;
    if ((await isInsideFolder(folder, place)) || (await isInsideFolder(place, folder))) return true;
  }
  return false;
}

/** Git's hooks and configuration and the settings of editors, at any depth in the folder. */
export function isKeptPlace(folder: string, path: string): boolean {
  const names = relative(folder, path).toLowerCase().split(/[\\/]/);
  return names.some(
    (name, at) =>
      name === ".vscode" ||
      name === ".idea" ||
      (name === ".git" && /^(?:hooks|config)$/.test(names[at + 1] ?? "")),
  );
}

/**
 * The lock file that an office program keeps beside an open document, and leaves behind when it
 * crashes.
 */
export const isLockFile = (path: string): boolean =>
  /^(?:~\$.*|\.~lock\..*#)$/s.test(basename(path));
