import { join } from "node:path";
import { CHAT_FOLDER_NAME } from "@ombrelay/types/chat-folder";
import { projectFolderKey } from "./project-folders.ts";

/** Whether the folder is the one of chats with no project; nothing inside it counts. */
export const isChatFolder = (folder: string, home: string): boolean =>
  projectFolderKey(folder) === projectFolderKey(join(home, CHAT_FOLDER_NAME));
