// Keeps the agent out of the app's own folders: its settings, records and tokens, and the member's
// skills and instructions. No answer of the member to the engine's asking lifts it.
import type { Environment } from "@ombrelay/foundation/environment-values";
import { isInside } from "../../added-folders/inside.ts";
import { realPathNow, realPlacesOf } from "../../added-folders/real-place.ts";
import { isSecretFile } from "../../added-folders/secret-files.ts";
import {
  MISSING_FOLDER_SETTINGS,
  pluginPath,
  readPlenvoFolders,
  shellEnvironment,
} from "./engine-settings.ts";
import {
  plenvoFolderReadRefusal,
  plenvoFolderWriteRefusal,
  plenvoSearchRefusal,
  plenvoSecretRefusal,
  plenvoWorkspaceRefusal,
} from "./refusals.ts";
import {
  type BeforeToolCall,
  commandPaths,
  filePaths,
  SEARCH_TOOLS,
  WRITE_TOOLS,
} from "./tool-calls.ts";
import { mayReach } from "./wildcards.ts";

/** A program's environment: the engine's holds the server's token. */
const ENVIRONMENT = /^\/proc\/.+\/environ$/;

/** The guard, or null where the engine wasn't started in the app's own folders. */
export function createPlenvoFoldersGuard(
  directory: string,
  env: Environment = process.env,
): BeforeToolCall | null {
  const folders = readPlenvoFolders(env);
  if (!folders) return null;
  const shell = {
    home: pluginPath("OMBRELAY_MEMBER_HOME", env) ?? directory,
    env: shellEnvironment(env),
  };

  const pathsOf = (tool: string, args: unknown) => {
    if (tool === "bash") return commandPaths(args, directory, shell);
    const paths = filePaths(tool, args);
    return paths.length === 0 && SEARCH_TOOLS.includes(tool) ? ["."] : paths;
  };

  const findPlaces = (path: string) => realPlacesOf(directory, path);

  return async ({ tool }, { args }, placesOf = findPlaces) => {
    const paths = pathsOf(tool, args);
    if (paths.length === 0) return;
    if (folders === "unreadable") throw new Error(MISSING_FOLDER_SETTINGS);

    const real = (list: readonly string[]) => list.map((path) => realPathNow(directory, path));
    const [own, secrets] = [real(folders.protected), real(folders.secrets)];
    const [writes, isShell] = [WRITE_TOOLS.includes(tool), tool === "bash"];
    const targets = await Promise.all(paths.map(placesOf));
    for (const target of targets.flat()) {
      const names = (place: string) => isShell && mayReach(target, place);
      const holds = (place: string) => place !== target && isInside(target, place);

      if (isSecretFile(target, secrets) || ENVIRONMENT.test(target) || secrets.some(names)) {
        throw new Error(writes ? plenvoFolderWriteRefusal(target) : plenvoSecretRefusal(target));
      }
      if (tool === "grep" && (own.some(holds) || secrets.some(holds))) {
        throw new Error(plenvoSearchRefusal(target));
      }
      if (!own.some((folder) => isInside(folder, target) || names(folder))) continue;
      const { agentWritable, agentArea, agentReadable } = folders;
      const open = real(writes ? agentWritable : isShell ? agentArea : agentReadable);
      if (open.some((folder) => isInside(folder, target))) continue;
      // A project made inside the app's folders holds the member's files, not the app's.
      const chat = realPathNow(directory, ".");
      const liesInOwn = own.some((folder) => isInside(folder, chat));
      if (liesInOwn && isInside(chat, target) && !own.some((folder) => isInside(chat, folder))) {
        throw new Error(plenvoWorkspaceRefusal(target));
      }
      throw new Error(
        writes || isShell ? plenvoFolderWriteRefusal(target) : plenvoFolderReadRefusal(target),
      );
    }
  };
}
