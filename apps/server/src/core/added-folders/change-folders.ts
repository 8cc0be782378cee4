// Adds a folder to a chat, or takes one off, on the member's behalf: first in the record, then in the
// chat's rules at its engine.
import { realPathOrSame } from "@ombrelay/foundation/files/look-up";
import { serverRoots } from "@ombrelay/foundation/layout/folder-layout";
import type { ServerConfig } from "../config/server-config.ts";
import { findChatUpwards } from "../engine-client/chat-ancestors.ts";
import { runningIn } from "../engine-client/chats-of-projects.ts";
import type { EngineClient } from "../engine-client/client.ts";
import { ApiError } from "../http/errors.ts";
import { isChatFolder } from "./chat-folder.ts";
import { addedFoldersFile, writeChatRules } from "./engine-rules.ts";
import { nfc } from "./inside.ts";
import { inOrdinaryPlace, judgeFolder, realFolderPath } from "./judging.ts";
import { AddedFoldersUnreadable, readChatFoldersAt } from "./read-record.ts";
import { addChatFolder, removeChatFolder } from "./record.ts";

type Change = {
  config: ServerConfig;
  home?: string;
  client: EngineClient;
  chat: string;
  path: string;
};

/** The window shows its own text for the reason; the message is for the log. */
const refusal = (reason: string, options?: ErrorOptions) => {
  const message = `This folder cannot be added to the chat (${reason})`;
  return new ApiError(400, "added_folder_refused", message, { reason }, options);
};

/** Checks whether the path may be added to the chat. Also returns the folder layout it used. */
async function judge({ config, home, client, chat, path }: Change) {
  const roots = serverRoots({ configPath: config.configPath, home });
  const { askForSession } = await import("../engine-client/chat-reads.ts");
  const { directory } = await askForSession(client, chat);
  if (!directory || !isChatFolder(directory, roots.home)) {
    throw refusal("not_a_chat_without_project");
  }
  const verdict = await judgeFolder(path, roots);
  if (!verdict.ok) throw refusal(verdict.reason);
  return { ...verdict, roots };
}

/** Whether the folder may be added with one click, without the picker. Changes nothing. */
export async function checkFolder(change: Change): Promise<boolean> {
  const { real, roots } = await judge(change);
  const { home, platform } = roots;
  // The home may be a link.
  const homes = [home, await realPathOrSame(home)];
  return homes.some((home) => inOrdinaryPlace(real, { home, platform }));
}

/** Returns the chat's folders. */
export async function addFolder(change: Change): Promise<string[]> {
  const { real, picked } = await judge(change);
  const { config, client, chat } = change;
  const entry = await recorded(addChatFolder(addedFoldersFile(config), chat, real, picked));
  await writeChatRules(client, chat, entry);
  // A sub-agent took over the chat's rules when it began. One that is done has no more use for them.
  for (const running of (await runningIn(client)) ?? []) {
    if (running === chat) continue;
    const above = await findChatUpwards(client, running, (one) => one === chat).catch(() => {});
    if (above) await writeChatRules(client, running, entry).catch(() => {});
  }
  return entry.folders;
}

/** Returns the folders that the chat still has. */
export async function removeFolder({ config, client, chat, path }: Change): Promise<string[]> {
  const file = addedFoldersFile(config);
  const before = await readChatFoldersAt(file, chat);
  const real = await realFolderPath(path);
  const listed = [real, nfc(path)].find((folder) => before.folders.includes(folder));
  const entry = await recorded(removeChatFolder(file, chat, listed ?? real));
  if (entry.folders.length !== before.folders.length) await writeChatRules(client, chat, entry);
  return entry.folders;
}

const recorded = <Entry>(change: Promise<Entry>): Promise<Entry> =>
  change.catch((error) => {
    if (!(error instanceof AddedFoldersUnreadable)) throw error;
    throw refusal("record_unreadable", { cause: error });
  });
