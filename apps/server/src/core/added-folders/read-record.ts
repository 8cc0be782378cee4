// Reads the two records beside the engine's runtime configuration that say which folders a chat may
// use: those added to single chats, and those of every project. The engine's plugins read them on
// every call, the server before every change.
import { readFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { RENAME_RETRY_CODES } from "@ombrelay/foundation/files/private-files";
import type { Environment } from "@ombrelay/foundation/process/environment-values";
import { isRecord } from "@ombrelay/foundation/values/plain-object";
import { textsIn } from "@ombrelay/foundation/values/texts";
import { PROJECT_FOLDERS_FILE } from "@ombrelay/foundation/workspaces/project-folders-file";
import { projectFolderKey } from "./project-folders.ts";

export const ADDED_FOLDERS_FILE = "added-folders.json";

/** While another process renames or scans a file, Windows refuses to read it. */
const HELD_WAITS_MS = [5, 10, 20, 40, 80, 160, 320];

/** What the member decided about folders for one chat. All paths are in Unicode's composed form. */
export type ChatFoldersEntry = {
  /** Real paths of the folders added to the chat. */
  folders: string[];
  /** Folders taken off the chat again. */
  removed: string[];
  /** How the member picked an added folder, where that is not its real path. */
  aliases: string[];
  /** Set while the chat is a scheduled run's. */
  scheduled?: true;
};

/** Every chat's entry by its id. */
export type AddedFolders = Map<string, ChatFoldersEntry>;

export const emptyChatFolders = (): ChatFoldersEntry => ({ folders: [], removed: [], aliases: [] });

/** The record exists but can't be read. Its content is unknown, so it is never overwritten. */
export class AddedFoldersUnreadable extends Error {
  override name = "AddedFoldersUnreadable";

  constructor(cause: unknown) {
    super("the record of the chats' added folders could not be read", { cause });
  }
}

/**
 * The record of the projects' folders can't be read, so it is unknown which project a path belongs
 * to.
 */
export class ProjectFoldersUnreadable extends Error {
  override name = "ProjectFoldersUnreadable";

  constructor(cause: unknown) {
    super("the record of the projects' folders could not be read", { cause });
  }
}

const besideRuntimeConfig = (runtimeConfigPath: string | undefined, name: string) =>
  runtimeConfigPath?.trim() ? join(dirname(runtimeConfigPath.trim()), name) : undefined;

export const addedFoldersFilePath = (runtimeConfigPath?: string): string | undefined =>
  besideRuntimeConfig(runtimeConfigPath, ADDED_FOLDERS_FILE);

export const projectFoldersFilePath = (runtimeConfigPath?: string): string | undefined =>
  besideRuntimeConfig(runtimeConfigPath, PROJECT_FOLDERS_FILE);

/**
 * The file's text, or undefined when it doesn't exist. It is small, local and needed on every tool
 * call, so it is read synchronously.
 */
async function readWhileHeld(file: string): Promise<string | undefined> {
  for (let tried = 0; ; tried += 1) {
    try {
      return readFileSync(file, "utf8");
    } catch (error) {
      const { code = "" } = error as NodeJS.ErrnoException;
      if (code === "ENOENT") return undefined;
      const ms = HELD_WAITS_MS[tried];
      if (ms === undefined || !RENAME_RETRY_CODES.includes(code)) throw error;
      await wait(ms);
    }
  }
}

/** The record's chats by id. The text is not trusted: a person may have edited it. */
function parseAddedFolders(text: string): AddedFolders {
  const record: unknown = JSON.parse(text);
  const chats = isRecord(record) ? record.chats : undefined;
  if (typeof chats !== "object" || chats === null) throw new Error("it is no record of chats");
  return new Map(Object.entries(chats).map(([id, entry]) => [id, readEntry(entry)]));
}

function readEntry(entry: unknown): ChatFoldersEntry {
  if (!isRecord(entry)) return emptyChatFolders();
  const { folders, removed, aliases, scheduled } = entry;
  return {
    folders: textsIn(folders),
    removed: textsIn(removed),
    aliases: textsIn(aliases),
    ...(scheduled === true ? { scheduled } : {}),
  };
}

/**
 * For the guards and for writers. Throws when the record can't be read; `text` is undefined without
 * a file.
 */
export async function readAddedFoldersStrict(
  file: string,
): Promise<{ text: string | undefined; chats: AddedFolders }> {
  try {
    const text = await readWhileHeld(file);
    return { text, chats: text === undefined ? new Map() : parseAddedFolders(text) };
  } catch (error) {
    throw new AddedFoldersUnreadable(error);
  }
}

/** For lists and repairs: a record that can't be read has no chats. */
export const readAddedFoldersAt = (file: string): Promise<AddedFolders> =>
  readAddedFoldersStrict(file).then(
    ({ chats }) => chats,
    () => new Map(),
  );

export const readChatFoldersAt = async (file: string, chat: string): Promise<ChatFoldersEntry> =>
  (await readAddedFoldersAt(file)).get(chat) ?? emptyChatFolders();

export async function readChatFoldersStrict(
  chat: string,
  env: Environment = process.env,
): Promise<ChatFoldersEntry> {
  const file = addedFoldersFilePath(env.OPENCODE_CONFIG);
  if (!file) return emptyChatFolders();
  const { chats } = await readAddedFoldersStrict(file);
  return chats.get(chat) ?? emptyChatFolders();
}

/**
 * The folder of one chat's copies of files first changed in its added folders. It always lies in the
 * root, and is never the root itself, which holds every other chat's copies.
 */
export const chatCopiesDir = (copiesRoot: string, chat: string): string =>
  join(copiesRoot, chat.replace(/[^A-Za-z0-9_-]/g, "_") || "_");

/** Every project's other folders by its own folder's key. */
export async function readEveryProjectFolders(
  env: Environment = process.env,
): Promise<Map<string, string[]>> {
  const file = projectFoldersFilePath(env.OPENCODE_CONFIG);
  if (!file) return new Map();
  try {
    const text = await readWhileHeld(file);
    if (text === undefined) return new Map();
    const projects: unknown = JSON.parse(text);
    if (!isRecord(projects)) throw new Error("it is no record of projects");
    return new Map(Object.entries(projects).map(([key, folders]) => [key, textsIn(folders)]));
  } catch (error) {
    throw new ProjectFoldersUnreadable(error);
  }
}

export const readProjectFolders = async (
  folder: string,
  env: Environment = process.env,
): Promise<string[]> => (await readEveryProjectFolders(env)).get(projectFolderKey(folder)) ?? [];
