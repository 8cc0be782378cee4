import {
  type Environment,
  environmentValue,
} from "@ombrelay/foundation/process/environment-values";
import { COPIES_ROOT_ENV } from "../../agent/environment/engine-variables.ts";
import { chatFolderIn, isChatFolder } from "../../core/added-folders/chat-folder.ts";
import { nfc } from "../../core/added-folders/inside.ts";
import { projectFolderKey } from "../../core/added-folders/project-folders.ts";
import {
  AddedFoldersUnreadable,
  chatCopiesDir,
  readChatFoldersStrict,
} from "../../core/added-folders/read-record.ts";
import { realPathNow } from "../../core/added-folders/real-place.ts";
import { pluginPath } from "../engine-settings.ts";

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
  // The chat's own folder stays its own when the member adds it, or takes it off again.
  const home = pluginPath("OMBRELAY_MEMBER_HOME", env);
  const own = home && projectFolderKey(nfc(realPathNow(chatFolderIn(home), ".")));
  const isOther = (folder: string) => projectFolderKey(folder) !== own;
  try {
    const entry = await readChatFoldersStrict(chat, env);
    const isScheduled = entry.scheduled === true;
    const added = isScheduled ? [] : entry.folders.filter(isOther);
    const allowed = isScheduled ? [] : [...added, ...entry.aliases];
    const removed = entry.removed.filter(isOther);
    return { added, allowed, removed, copies, isScheduled, isUnreadable: false };
  } catch (error) {
    if (!(error instanceof AddedFoldersUnreadable)) throw error;
    return { ...none, copies, isUnreadable: true };
  }
}
