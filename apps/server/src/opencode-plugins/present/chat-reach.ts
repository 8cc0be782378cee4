import {
  type Environment,
  environmentValue,
} from "@ombrelay/foundation/process/environment-values";
import { COPIES_ROOT_ENV } from "../../agent/environment/engine-variables.ts";
import { isChatFolder } from "../../core/added-folders/chat-folder.ts";
import {
  AddedFoldersUnreadable,
  chatCopiesDir,
  readChatFoldersStrict,
} from "../../core/added-folders/read-record.ts";
import { pluginPath } from "./engine-settings.ts";

/** What the member decided about folders for one chat. */
export type ChatReach = {
  added: readonly string[];
  /** The added folders, and how the member picked them: the engine's own rules allow both. */
  allowed: readonly string[];
  removed: readonly string[];
  /** The copies of files that the chat changed in its added folders. */
  copies: string | undefined;
  isScheduled: boolean;
  isUnreadable: boolean;
};

/** Whether the folder is the one in which chats without a project run. */
export function servesChatsWithoutProject(directory: string, env: Environment): boolean {
  const home = pluginPath("OMBRELAY_MEMBER_HOME", env);
  return home !== undefined && isChatFolder(directory, home);
}

/** Only chats without a project have added folders. A scheduled run may not use its chat's. */
export async function readChatReach(
  chat: string | undefined,
  env: Environment = process.env,
): Promise<ChatReach> {
  const none = { added: [], allowed: [], removed: [], isScheduled: false, isUnreadable: false };
  if (!chat) return { ...none, copies: undefined };
  const root = environmentValue(env, COPIES_ROOT_ENV);
  const copies = root && chatCopiesDir(root, chat);
  try {
    const entry = await readChatFoldersStrict(chat, env);
    const isScheduled = entry.scheduled === true;
    const added = isScheduled ? [] : entry.folders;
    const allowed = isScheduled ? [] : [...entry.folders, ...entry.aliases];
    return { added, allowed, removed: entry.removed, copies, isScheduled, isUnreadable: false };
  } catch (error) {
    if (!(error instanceof AddedFoldersUnreadable)) throw error;
    return { ...none, copies, isUnreadable: true };
  }
}
