// Changes the record of the folders that the member added to single chats. The local server is its
// only writer; read-record.ts reads it, there and in the engine's plugins.
import { createJobQueue, type JobQueue } from "@ombrelay/foundation/async/job-queue";
import { replaceFileWhole } from "@ombrelay/foundation/files/private-files";
import { jsonText } from "@ombrelay/foundation/values/json-text";
import { isInside, nfc } from "./inside.ts";
import {
  type AddedFolders,
  type ChatFoldersEntry,
  emptyChatFolders,
  readAddedFoldersStrict,
} from "./read-record.ts";

/** Adds a folder by its real path. `picked` is how the member named it. */
export async function addChatFolder(
  file: string,
  chat: string,
  folder: string,
  picked = folder,
): Promise<ChatFoldersEntry> {
  const [real, alias] = [nfc(folder), nfc(picked)];
  const chats = await changeRecord(file, (chats) => {
    const entry = chats.get(chat) ?? emptyChatFolders();
    chats.set(chat, {
      ...entry,
      folders: withOne(entry.folders, real),
      removed: entry.removed.filter((other) => !isInside(real, other)),
      aliases: alias === real ? entry.aliases : withOne(entry.aliases, alias),
    });
  });
  return chats.get(chat) ?? emptyChatFolders();
}

/** Takes a folder off, by its path in the record. It stays known as removed. */
export async function removeChatFolder(
  file: string,
  chat: string,
  folder: string,
): Promise<ChatFoldersEntry> {
  const real = nfc(folder);
  const chats = await changeRecord(file, (chats) => {
    const entry = chats.get(chat);
    if (!entry?.folders.includes(real)) return;
    const folders = entry.folders.filter((other) => other !== real);
    chats.set(chat, { ...entry, folders, removed: withOne(entry.removed, real) });
  });
  return chats.get(chat) ?? emptyChatFolders();
}

/** Notes that a scheduled run has begun in the chat, or ended. */
export async function markScheduled(file: string, chat: string, scheduled: boolean): Promise<void> {
  await changeRecord(file, (chats) => setScheduled(chats, chat, scheduled));
}

/** Takes the marks off that a server left behind. Call it while no scheduled run is active. */
export async function clearScheduledMarks(file: string): Promise<void> {
  await changeRecord(file, (chats) => {
    for (const [chat, { scheduled }] of chats) if (scheduled) setScheduled(chats, chat, false);
  });
}

function setScheduled(chats: AddedFolders, chat: string, scheduled: boolean): void {
  const entry = { ...(chats.get(chat) ?? emptyChatFolders()) };
  if (scheduled) entry.scheduled = true;
  else delete entry.scheduled;
  const saysNothing = Object.values(entry).flat().length === 0;
  if (saysNothing) chats.delete(chat);
  else chats.set(chat, entry);
}

export async function dropChat(file: string, chat: string): Promise<void> {
  await changeRecord(file, (chats) => void chats.delete(chat));
}

const withOne = (list: string[], item: string) => (list.includes(item) ? list : [...list, item]);

/**
 * One queue for each file, shared by all writers: routes, scheduled runs and the engine's events.
 */
const queues = new Map<string, JobQueue>();

/**
 * Throws before any change when the record can't be read: the other chats' entries may be in it.
 */
function changeRecord(file: string, change: (chats: AddedFolders) => void): Promise<AddedFolders> {
  const queue = queues.get(file) ?? createJobQueue();
  queues.set(file, queue);
  return queue.run(async () => {
    const { text, chats } = await readAddedFoldersStrict(file);
    change(chats);
    const changed = recordText(chats);
    const isNeeded = text === undefined ? chats.size > 0 : text !== changed;
    if (isNeeded) await replaceFileWhole(file, changed);
    return chats;
  });
}

function recordText(chats: AddedFolders): string {
  const sorted = [...chats].sort(([a], [b]) => a.localeCompare(b));
  return jsonText({ chats: Object.fromEntries(sorted) });
}
