// Keeps the agent's file tools and shell commands in the chat's own folders. It runs before the
// engine's permission rules, so no approval by the member can lift its refusals.
import { dirname, resolve } from "node:path";
import { isExistingDirectory } from "@ombrelay/foundation/files/private-files";
import type { PlenvoFolders } from "@ombrelay/foundation/layout/own-folders";
import type { Environment } from "@ombrelay/foundation/process/environment-values";
import {
  createInsideCheck,
  foldersHolding,
  isInside,
  isInsideAny,
} from "../../core/added-folders/inside.ts";
import {
  ProjectFoldersUnreadable,
  readProjectFolders,
} from "../../core/added-folders/read-record.ts";
import { isNetworkPath, realPathNow, realPathOf } from "../../core/added-folders/real-place.ts";
import {
  longAnswersOf,
  MISSING_FOLDER_SETTINGS,
  pluginPath,
  readPlenvoFolders,
} from "../engine-settings.ts";
import { type ChatReach, readChatReach, servesChatsWithoutProject } from "./chat-reach.ts";
import { refuseKeptInAddedFolders } from "./kept-places.ts";
import { ownPlaces, workspacePlaces } from "./own-places.ts";
import {
  chatRefusal,
  networkPathRefusal,
  plenvoFolderReadRefusal,
  plenvoFolderWriteRefusal,
  projectRefusal,
  projectsSearchRefusal,
  removedFolderRefusal,
  repositoryRefusal,
  runRefusal,
  unreadableRecordRefusal,
} from "./refusals.ts";
import { wildcardsOf } from "./shell-wildcards.ts";
import { changePaths, commandFolder, type Guard, judgePlaces } from "./tool-calls.ts";

export type GuardOptions = {
  /** The folder that this instance of the plugin serves. */
  directory: string;
  /** The git work tree around it; "/" or none where there is none. */
  worktree?: string | undefined;
  env?: Environment | undefined;
  /** Finds the topmost chat above a sub-agent's chat. */
  chatOfCall?: ((chat: string) => Promise<string>) | undefined;
  /** Called before each read of one of the chat's own files. It may change the call's arguments. */
  onOwnRead?: ((path: string, call: Parameters<Guard>[0]) => Promise<void>) | undefined;
  /** Called before each read about which the engine may still ask the member. */
  onOutsideRead?: ((path: string) => void) | undefined;
};

export function createFolderGuard(options: GuardOptions): Guard {
  const { directory, worktree, env = process.env, onOwnRead, onOutsideRead } = options;
  const { chatOfCall = async (chat) => chat } = options;
  const home = pluginPath("OMBRELAY_MEMBER_HOME", env);
  const hasProject = !servesChatsWithoutProject(directory, env);
  const appFolders = readPlenvoFolders(env);

  return async (call) => {
    const { tool, sessionID, args } = call;
    const isShell = tool === "bash";
    const paths = isShell ? [commandFolder(args), ...call.paths] : call.paths;
    if (paths.length === 0) return;
    if (!home) throw new Error(MISSING_FOLDER_SETTINGS);

    const chat = hasProject || !sessionID ? undefined : await chatOfCall(sessionID);
    const reach = await readChatReach(chat, env);
    await refuseKeptInAddedFolders(call, reach.added);

    const isInChat = createInsideCheck([realPathNow(directory, ".")]);
    // Most calls stay in the chat's own folder, and need none of these.
    const own = once(async () =>
      createInsideCheck(await ownPlaces(directory, env, reach.added, reach.copies)),
    );
    /** The engine asks about nothing in these. */
    const granted = once(async () =>
      createInsideCheck([directory, ...(await readProjectFolders(directory, env).catch(() => []))]),
    );
    const projects = once(async () => {
      const places = await workspacePlaces(env);
      return { places, hold: createInsideCheck(places) };
    });
    // A chat that was moved into a project has no added folders there, so nothing protects them,
    // yet the engine still allows them. They stay closed until the chat moves back.
    const leftBehind = once(async () =>
      hasProject && sessionID
        ? (await readChatReach(await chatOfCall(sessionID), env)).allowed
        : [],
    );
    const repository = once(() => repositoryOf(worktree, home));
    /** What a command changes, and the folder that it is to run in. */
    const changed = once(() => new Set([commandFolder(args), ...call.gone, ...call.written]));
    /** By commands only: before the search tool looks there, the engine asks the member. */
    const searched = new Set(call.searched);
    const isChange = (path: string) => changed().has(path);
    const ofApp = createAppFolderRules(directory, appFolders);
    const isOwn = async (path: string) =>
      isInChat(path) || (await isInsideAny(reach.added, path)) || (await own())(path);

    const refusalFor = (folder: string, root?: string) => {
      if (reach.isScheduled) return runRefusal(folder);
      if (!hasProject) return chatRefusal(folder);
      return root ? repositoryRefusal(folder, root) : projectRefusal(folder);
    };

    /** The engine judges a path as it is written, so a link must not stand for what it leads to. */
    const followLink = (target: string, path: string) =>
      changePaths(call, (named) => (named === path ? target : named));

    const judge = async (target: string, path: string) => {
      await refuseRemoved(reach, target);
      const written = resolve(directory, path);
      if (await isOwn(target)) {
        // The member may know the project, or a folder that they added to it, by a link that leads there.
        const isLink = target !== written && !isInside(directory, written);
        if (!isShell && isLink && (await granted())(target)) await followLink(target, path);
        if (tool === "read") await onOwnRead?.(target, call);
        return;
      }
      // The engine's own rule for an added folder would allow a link that leads out of it.
      if (await isInsideAny(reach.allowed, written)) {
        throw new Error(chatRefusal(await folderOf(target)));
      }
      const closed = await leftBehind();
      for (const form of [target, written]) {
        if (await isInsideAny(closed, form))
          throw new Error(projectRefusal(await folderOf(target)));
      }
      const { places, hold } = await projects();
      // The engine asks about nothing in the app's own folders, where a search from above would reach them, too.
      const isAbove =
        !isShell && ofApp.hold(target) && places.some((place) => isInside(target, place));
      if (isAbove || hold(target)) {
        // The member can't add another project's attachments as a folder, as after a chat was moved.
        if (ofApp.hold(target)) {
          const refusal = isChange(path) ? plenvoFolderWriteRefusal : plenvoFolderReadRefusal;
          throw new Error(refusal(target));
        }
        throw new Error(refusalFor(await folderOf(target)));
      }
      if (searched.has(path)) {
        const below = places.filter((place) => isInside(target, place));
        // A search from above the app's own folders is refused as such, by their guard.
        const isAboveApp = !ofApp.hold(target) && below.some(ofApp.hold);
        const areOwn = await Promise.all(below.map(isOwn));
        if (!isAboveApp && areOwn.includes(false)) throw new Error(projectsSearchRefusal(target));
      }
      // The engine asks about nothing in the repository. Where that is the member's whole home, a command
      // may still read there, as it may anywhere else.
      const { root, holdsHome } = await repository();
      const isOpen = holdsHome && isShell && !isChange(path);
      if (root && isInside(root, target) && !ofApp.hold(target) && !isOpen) {
        throw new Error(refusalFor(await folderOf(target), holdsHome ? undefined : root));
      }
      // Nothing may touch another computer, not even with the member's approval.
      if (isNetworkPath(path) || isNetworkPath(target)) throw new Error(networkPathRefusal(target));
      const { isUnreadable } = reach;
      await ofApp.refuse(target, { isShell, isChange: isChange(path), isUnreadable });
      // Anything else is left to the engine, which asks the member as its rules say.
      if (!isShell && (isInside(directory, written) || (await isOwn(written)))) {
        await followLink(target, path);
      }
      if (tool === "read") onOutsideRead?.(target);
      const wildcards = isShell ? wildcardsOf(target) : undefined;
      if (!wildcards) return;
      for (const place of [...places, ...reach.removed, ...closed]) {
        if (wildcards.mayReach(place)) await judge(place, place);
      }
    };

    await judgePlaces(call, [...new Set([...paths, ...searched])], async (target, path) => {
      try {
        await judge(target, path);
      } catch (error) {
        if (!(error instanceof ProjectFoldersUnreadable)) throw error;
        // Without the record it is unknown which project the path belongs to.
        const folder = isNetworkPath(target) ? target : await folderOf(target);
        throw new Error(unreadableRecordRefusal(folder), { cause: error });
      }
    });
  };
}

function once<Value>(make: () => Value): () => Value {
  let made: { value: Value } | undefined;
  return () => {
    made ??= { value: make() };
    return made.value;
  };
}

/** A folder that the member removed stays closed, except for subfolders that were added again. */
async function refuseRemoved({ removed, added }: ChatReach, target: string) {
  const [deepest] = (await foldersHolding(removed, target)).sort((a, b) => b.length - a.length);
  if (!deepest) return;
  const isAddedAgain = (await foldersHolding(added, target)).some(
    (folder) => folder.length > deepest.length,
  );
  if (!isAddedAgain) throw new Error(removedFolderRefusal(deepest));
}

/** A script that reads one file and writes another may seem to write both. */
const COPY_ANSWER_FIRST =
  " A tool's long answer can be read: copy it first, and let your script work on the copy.";

/** The app's own folders, for a path that belongs to no project. */
function createAppFolderRules(directory: string, folders: ReturnType<typeof readPlenvoFolders>) {
  const holderOf = (listIn: (folders: PlenvoFolders) => readonly string[]) =>
    once(() => {
      const paths = typeof folders === "object" ? listIn(folders) : [];
      return createInsideCheck(paths.map((path) => realPathNow(directory, path)));
    });
  const [own, writable, readable, longAnswers] = [
    holderOf((all) => all.protected),
    holderOf((all) => all.agentWritable),
    holderOf((all) => all.agentReadable),
    holderOf(longAnswersOf),
  ];
  return {
    hold: (path: string) => own()(path),
    async refuse(
      path: string,
      call: { isShell: boolean; isChange: boolean; isUnreadable: boolean },
    ) {
      if (call.isShell && own()(path) && !writable()(path)) {
        const isAnswer = longAnswers()(path);
        if (!isAnswer || call.isChange) {
          throw new Error(plenvoFolderWriteRefusal(path) + (isAnswer ? COPY_ANSWER_FIRST : ""));
        }
      }
      if (!call.isShell && call.isUnreadable && !readable()(path)) {
        throw new Error(unreadableRecordRefusal(await folderOf(path)));
      }
    },
  };
}

/** The repository's root; undefined when that is the root of a whole disk. */
async function repositoryOf(worktree: string | undefined, home: string) {
  const root = worktree && worktree !== "/" ? await realPathOf(worktree, ".") : undefined;
  if (!root || dirname(root) === root) return { root: undefined, holdsHome: false };
  return { root, holdsHome: isInside(root, await realPathOf(home, ".")) };
}

/** The folder that a refusal names. */
const folderOf = async (path: string): Promise<string> =>
  (await isExistingDirectory(path)) ? path : dirname(path);
