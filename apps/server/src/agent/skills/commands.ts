// The member's commands: prompt templates, each a Markdown file in Your content. The engine reads
// copies of them, so a change needs a reload.
import { mkdir, readFile, rm } from "node:fs/promises";
import { basename, join } from "node:path";
import { createJobQueue } from "@ombrelay/foundation/async/job-queue";
import { mapBounded } from "@ombrelay/foundation/async/map-bounded";
import { explainFailure } from "@ombrelay/foundation/files/explain-failure";
import { entriesIfPresent } from "@ombrelay/foundation/files/look-up";
import { errorCodeOf } from "@ombrelay/foundation/values/errors";
import { ownText } from "@ombrelay/foundation/values/text-in-utf8";
import { textOf } from "@ombrelay/foundation/values/texts";
import {
  buildFrontmatter,
  changeFrontmatter,
  type FrontMatter,
  parseFrontmatter,
} from "@ombrelay/skills/front-matter";
import { newerTextRefusal, noteShownText } from "@ombrelay/skills/shown-texts";
import type { CommandFileCommand } from "@ombrelay/types/desktop/command-files";
import { emitToEveryProject, type ReloadEventStore } from "../../core/changes/reload-events.ts";
import type { ServerConfig } from "../../core/config/server-config.ts";
import { ApiError } from "../../core/http/errors.ts";
import { replaceFile } from "../../core/real-paths/replace-file.ts";
import { projectCommandsDir } from "../../core/workspaces/chat-folders.ts";
import { isCommandName, sanitizeCommandName, validateCommandName } from "./command-names.ts";

export type CommandItem = {
  name: string;
  description?: string;
  template: string;
  agent?: string;
  model: string | null;
  subtask?: boolean;
  scope: "workspace";
};

/** All workspaces share one commands folder. Without the queue, a slow repair could undo a save. */
const fileAccess = createJobQueue();

/** The commands; none in the scope "global", since the member's own are listed as the workspace's. */
export async function listCommands(
  scope: "workspace" | "global" = "workspace",
): Promise<CommandItem[]> {
  if (scope === "global") return [];
  const files = await fileAccess.run(readCommandFiles);
  for (const { path, text } of files) noteShownText(path, text);
  return files.filter(({ name }) => isCommandName(name)).map(itemOf);
}

type RunningServer = {
  config: Pick<ServerConfig, "readOnly" | "workspaces">;
  reloadEvents: Pick<ReloadEventStore, "recordDebounced">;
};

/**
 * Removes an obsolete front matter form from the command files. Returns whether one had it, which the
 * engines must then read again. Never rejects.
 */
export async function repairCommands(server: RunningServer): Promise<boolean> {
  if (server.config.readOnly) return false;
  const isChanged = await fileAccess
    .run(async () => mapBounded(await readCommandFiles(), dropEmptyValues))
    .catch((error) => warnUnreadable(projectCommandsDir(), error));
  if (!isChanged?.includes(true)) return false;
  emitToEveryProject(server, "commands", { type: "command", action: "updated" });
  return true;
}

export function buildCommandContent({ name: given, template, ...settings }: CommandFileCommand) {
  if (!template.trim()) {
    throw new ApiError(400, "invalid_command_template", "Command template is required");
  }
  const name = validName(given);
  const { description, agent, model, subtask = false } = settings;
  const written = Object.entries({ name, description, agent, model, subtask }).filter(
    ([, value]) => value !== undefined,
  );
  const content = `${buildFrontmatter(Object.fromEntries(written))}\n${template.trim()}\n`;
  return { name, content };
}

/**
 * Saves the command and returns its file. A file that can't be read, or is newer than the one in the
 * window, is only replaced when the member `wasShown` that.
 */
export async function upsertCommand(
  command: CommandFileCommand,
  { wasShown = false } = {},
): Promise<string> {
  const { name, content } = buildCommandContent(command);
  return fileAccess.run(async () => {
    const path = await placeOf(name);
    if (!path) {
      const message = `Another command uses the file ${name}.md. Delete that command first.`;
      throw new ApiError(409, "command_file_taken", message);
    }
    if (!wasShown) {
      const found = await parseCommandFile(path).catch((error) => refuseToReplace(path, error));
      const newer = newerTextRefusal(path, found?.text ?? null, content);
      if (newer) throw new ApiError(409, "command_changed", newer);
    }
    await mkdir(projectCommandsDir(), { recursive: true });
    await replaceFile(path, content);
    noteShownText(path, content);
    return path;
  });
}

/** The member wrote the file by hand, and doesn't see it among the commands. */
function refuseToReplace(path: string, cause: unknown): undefined {
  if (errorCodeOf(cause) === "ENOENT") return;
  const message = `${path} is there already, but can't be read. Correct or delete it first. ${explainFailure(cause)}`;
  throw new ApiError(409, "command_file_taken", message, undefined, { cause });
}

/**
 * Removes the command; one that isn't there is no error. Of several with that name, as a copied file
 * brings them, the others stay: each is listed by itself, and may have a text of its own.
 */
export async function deleteCommand(given: string): Promise<void> {
  const name = validName(given);
  await fileAccess.run(async () => {
    const path = await placeOf(name);
    if (path) await rm(path, { force: true });
  });
}

/** Removes one file of the commands folder, whatever command it holds. */
export const removeCommandFile = (path: string): Promise<void> =>
  fileAccess.run(() => rm(path, { force: true }));

/**
 * Returns a lookup for the file that saving or deleting a command would touch, for the approval.
 */
export async function findCommandFiles(): Promise<(given: string) => string> {
  const files = await readCommandFiles();
  return (given) => {
    const name = sanitizeCommandName(given);
    return listedFile(files, name) ?? ownFile(name);
  };
}

export const commandFile = async (given: string): Promise<string> =>
  (await findCommandFiles())(given);

function validName(given: string): string {
  const name = sanitizeCommandName(given);
  validateCommandName(name);
  return name;
}

const ownFile = (name: string) => join(projectCommandsDir(), `${name}.md`);

/** A command is listed by the name in its front matter, whatever its file is called. */
function listedFile(files: readonly CommandFile[], name: string): string | undefined {
  const paths = files.filter((file) => file.name === name).map(({ path }) => path);
  return paths.find((path) => path === ownFile(name)) ?? paths[0];
}

/** The command's file, or where a new one goes; undefined while another command has that place. */
async function placeOf(name: string): Promise<string | undefined> {
  const listed = listedFile(await readCommandFiles(), name);
  if (listed) return listed;
  // Read by its path, since a disk that ignores letter case finds a file of another spelling.
  const there = await readCommandFile(ownFile(name));
  return there && there.name !== name ? undefined : ownFile(name);
}

type CommandFile = FrontMatter & { path: string; text: string; name: string };

async function readCommandFiles(): Promise<CommandFile[]> {
  const folder = projectCommandsDir();
  const entries = await entriesIfPresent(folder);
  // A folder of that name can't be read as one, and the warning says so.
  const paths = entries
    .filter((entry) => (entry.isFile() || entry.isDirectory()) && entry.name.endsWith(".md"))
    .map(({ name }) => join(folder, name));
  return (await mapBounded(paths, readCommandFile)).filter((file) => file !== undefined);
}

/**
 * Undefined for a file that can't be read: a broken hand-written file must not fail the request.
 */
async function readCommandFile(path: string): Promise<CommandFile | undefined> {
  try {
    return await parseCommandFile(path);
  } catch (error) {
    if (errorCodeOf(error) !== "ENOENT") warnUnreadable(path, error);
    return undefined;
  }
}

async function parseCommandFile(path: string): Promise<CommandFile> {
  const text = ownText(await readFile(path));
  const { data, body } = parseFrontmatter(text);
  const written = textOf(data["name"]);
  // Commands from public packages are often named like "kit:plan", which can't be a name here.
  const name = written && isCommandName(written) ? written : basename(path, ".md");
  return { path, text, data, body, name };
}

const warned = new Set<string>();

function warnUnreadable(path: string, error: unknown): void {
  const warning = `[commands] skipped ${path}, whose front matter could not be read: ${explainFailure(error)}`;
  if (warned.has(warning)) return;
  warned.add(warning);
  console.warn(warning);
}

/** Rewrites a file whose `model` is empty, dropping all empty values. Returns whether it did. */
async function dropEmptyValues({ path, text, data, body }: CommandFile): Promise<boolean> {
  if (data["model"] !== null) return false;
  const empty = Object.keys(data).filter((key) => data[key] === null);
  const changes = Object.fromEntries(empty.map((key) => [key, undefined]));
  try {
    const frontMatter = changeFrontmatter(text, changes);
    await replaceFile(path, frontMatter + (body.startsWith("\n") ? "" : "\n") + body);
    return true;
  } catch (error) {
    warnUnreadable(path, error);
    return false;
  }
}

/** For the engine's copy of a command. One that can't be read here stays, since the engine may read it. */
export const repairCopy = (path: string): Promise<boolean> =>
  parseCommandFile(path).then(dropEmptyValues, () => false);

function itemOf({ name, data, body }: CommandFile): CommandItem {
  const description = textOf(data["description"]);
  const agent = textOf(data["agent"]);
  const { subtask } = data;
  return {
    name,
    ...(description !== undefined && { description }),
    template: body.trim(),
    ...(agent !== undefined && { agent }),
    model: textOf(data["model"]) ?? null,
    ...(typeof subtask === "boolean" && { subtask }),
    scope: "workspace",
  };
}
