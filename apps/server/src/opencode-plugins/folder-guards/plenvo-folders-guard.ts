// Keeps the agent out of the app's own folders: its settings, records and tokens, and the member's
// skills and instructions. No approval by the member can lift its refusals.
import type { Environment } from "@ombrelay/foundation/process/environment-values";
import { createInsideCheck, isInside } from "../../core/added-folders/inside.ts";
import { realPathNow } from "../../core/added-folders/real-place.ts";
import { createSecretCheck } from "../../core/added-folders/secret-files.ts";
import { longAnswersOf, MISSING_FOLDER_SETTINGS, readPlenvoFolders } from "../engine-settings.ts";
import {
  plenvoFolderReadRefusal,
  plenvoFolderWriteRefusal,
  plenvoSearchRefusal,
  plenvoSecretRefusal,
  plenvoWorkspaceRefusal,
} from "./refusals.ts";
import { wildcardsOf } from "./shell-wildcards.ts";
import { type Guard, judgePlaces, SEARCH_TOOLS, WRITE_TOOLS } from "./tool-calls.ts";

/** The engine's environment holds the server's token. */
const ENVIRONMENT = "/proc/self/environ";

/** The guard, or null where the engine wasn't started in the app's own folders. */
export function createPlenvoFoldersGuard(
  directory: string,
  env: Environment = process.env,
): Guard | null {
  const folders = readPlenvoFolders(env);
  if (!folders) return null;
  const real = (list: readonly string[]) => list.map((path) => realPathNow(directory, path));
  // Resolved once: the app's own folders stay in their places while it runs.
  const [own, secrets] =
    folders === "unreadable" ? [[], []] : [real(folders.protected), real(folders.secrets)];
  const [isOwn, isSecret] = [createInsideCheck(own), createSecretCheck(secrets)];

  return async (call) => {
    const { tool } = call;
    const [writes, isShell] = [WRITE_TOOLS.includes(tool), tool === "bash"];
    const searchesAll = call.paths.length === 0 && SEARCH_TOOLS.includes(tool);
    const paths = searchesAll ? ["."] : call.paths;
    if (paths.length === 0 && call.searched.length === 0) return;
    if (folders === "unreadable") throw new Error(MISSING_FOLDER_SETTINGS);

    const { agentWritable, agentReadable } = folders;
    const agentArea = [...folders.agentArea, ...longAnswersOf(folders)];
    let isOpen: ((path: string) => boolean) | undefined;
    const refuseSearchFrom = (start: string) => {
      const isBelow = createInsideCheck([start]);
      const wildcards = isShell && !isOwn(start) ? wildcardsOf(start) : undefined;
      const holds = (place: string) =>
        (place !== start && isBelow(place)) || wildcards?.mayMeet(place) === true;
      if (own.some(holds) || secrets.some(holds)) throw new Error(plenvoSearchRefusal(start));
    };

    await judgePlaces(call, paths, (target) => {
      const wildcards = isShell ? wildcardsOf(target) : undefined;
      const namesFile = (file: string) => wildcards?.mayNameFile(file) === true;

      if (isSecret(target) || [ENVIRONMENT, ...secrets].some(namesFile)) {
        throw new Error(writes ? plenvoFolderWriteRefusal(target) : plenvoSecretRefusal(target));
      }
      if (tool === "grep") refuseSearchFrom(target);
      if (!isOwn(target) && !own.some((place) => wildcards?.mayReach(place))) return;
      isOpen ??= createInsideCheck(
        real(writes ? agentWritable : isShell ? agentArea : agentReadable),
      );
      if (isOpen(target)) return;
      // A project made inside the app's folders holds the member's files, not the app's.
      const chat = realPathNow(directory, ".");
      const isProject = isOwn(chat) && !own.some((folder) => isInside(chat, folder));
      if (isProject && isInside(chat, target)) {
        throw new Error(plenvoWorkspaceRefusal(target));
      }
      throw new Error(
        writes || isShell ? plenvoFolderWriteRefusal(target) : plenvoFolderReadRefusal(target),
      );
    });
    await judgePlaces(call, call.searched, refuseSearchFrom);
  };
}
