import { join } from "node:path";
import { projectFolderKey } from "./project-folders.ts";

/** In the member's home: where chats with no project run. Only they have added folders. */
export const CHAT_FOLDER_NAME = "Brivane Zuza Chat";

/** Whether the folder is that very folder; nothing inside it counts. */
export const isChatFolder = (folder: string, home: string): boolean =>
  projectFolderKey(folder) === projectFolderKey(join(home, CHAT_FOLDER_NAME));
