// Refuses calls in a folder of the chat that is gone, as after its drive was unplugged. The engine
// would make the folder anew, and the member would look for the new files on the drive.
import { existsSync } from "node:fs";
import { resolve } from "node:path";
import { exists } from "@ombrelay/foundation/files/look-up";
import { createInsideCheck, isInside } from "../../core/added-folders/inside.ts";
import { readProjectFolders } from "../../core/added-folders/read-record.ts";
import { readChatReach, servesChatsWithoutProject } from "./chat-reach.ts";
import type { GuardOptions } from "./folder-guard.ts";
import { missingFolderRefusal } from "./refusals.ts";
import { commandFolder, type Guard, SEARCH_TOOLS } from "./tool-calls.ts";

export function createMissingFolderGuard(options: GuardOptions): Guard {
  const { directory, env = process.env, chatOfCall = async (chat) => chat } = options;
  const isWithoutProject = servesChatsWithoutProject(directory, env);
  const isInDirectory = createInsideCheck([directory]);

  async function otherFolders(sessionID: string | undefined): Promise<readonly string[]> {
    if (isWithoutProject) {
      return sessionID ? (await readChatReach(await chatOfCall(sessionID), env)).added : [];
    }
    // Whose folders they are is then for the next guard to say.
    return readProjectFolders(directory, env).catch(() => []);
  }

  return async ({ tool, sessionID, args, paths }) => {
    // A search that names no path looks through the chat's folder.
    const startsInFolder = tool === "bash" || (SEARCH_TOOLS.includes(tool) && paths.length === 0);
    const asked = startsInFolder ? [commandFolder(args), ...paths] : paths;
    const named = asked.map((path) => resolve(directory, path));
    // The folder of chats without a project is the app's own, and may be made anew.
    const folders = isWithoutProject ? [] : [directory];
    if (!named.every(isInDirectory)) folders.push(...(await otherFolders(sessionID)));
    for (const folder of folders) {
      if (!named.some((path) => isInside(folder, path))) continue;
      // The drive of the chat's own folder has just answered.
      const isThere = folder === directory ? existsSync(folder) : await exists(folder);
      if (!isThere) throw new Error(missingFolderRefusal(folder));
    }
  };
}
