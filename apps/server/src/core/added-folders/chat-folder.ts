import { basename, dirname, join } from "node:path";
import { CHAT_FOLDER_NAME } from "@ombrelay/types/chat-folder";
import { projectFolderKey } from "./project-folders.ts";
import { realPathNow } from "./real-place.ts";

/** The folder in which chats without a project run. */
export const chatFolderIn = (home: string): string => join(home, CHAT_FOLDER_NAME);

/** Whether the folder is the one of chats with no project; nothing inside it counts. */
export function isChatFolder(folder: string, home: string): boolean {
  const [asked, own] = [projectFolderKey(folder), projectFolderKey(chatFolderIn(home))];
  if (asked === own) return true;
  // The home may be a link, and the engine may name the folder by either path. No other folder is
  // looked up, since a project may lie on a drive that doesn't respond.
  const isNamedSo = basename(asked) === basename(own);
  return isNamedSo && realPathNow(dirname(asked), ".") === realPathNow(home, ".");
}
