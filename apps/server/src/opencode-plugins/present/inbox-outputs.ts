// The inbox holds only what the member attached. The file tools can't write there, but a shell command
// can: what it adds or changes goes to the top of the chat's folder, where the member will look for it.
import { readdir } from "node:fs/promises";
import { dirname, join } from "node:path";
import { isOrLiesIn } from "@ombrelay/foundation/files/paths";
import { isExistingDirectory } from "@ombrelay/foundation/files/private-files";
import { removeRetrying } from "@ombrelay/foundation/files/remove-entries";
import { messageOf } from "@ombrelay/foundation/values/errors";
import {
  attachmentsDirFor,
  DOCUMENT_COPIES_DIR,
} from "../../agent/environment/scratch-and-inbox.ts";
import { realPathNow } from "../../core/added-folders/real-place.ts";
import { folderNameOfChat } from "../attached-files/kept-copies.ts";
import { fileVersion } from "../folder-guards/file-version.ts";
import { callKey, judgePlaces, type ToolCall } from "../folder-guards/tool-calls.ts";
import { areaOf, areasFor } from "./areas.ts";
import type { PresentContext, PresentFeature } from "./feature.ts";
import { copyUnderFreeName } from "./free-name.ts";

type Entries = Map<string, string | undefined>;

type Listing = {
  sessionID: string;
  /** The topmost chat. */
  chat: string;
  /** The chat's own folder, where a script may write whose text the command doesn't show. */
  own: string;
  /** Those in which the command names something to write. */
  folders: string[];
  /** What all of them held before the command ran. */
  entries: Entries;
};

export function createInboxOutputs({
  directory,
  env,
  chatOfCall,
}: Pick<PresentContext, "directory" | "env" | "chatOfCall">): PresentFeature {
  const running = new Map<string, Listing>();
  const attachments = () => realPathNow(directory, attachmentsDirFor(directory, env));

  /** Another command that is running for the chat, and may be in the middle of writing in its folder. */
  const runningIn = (chat: string) => [...running.values()].find((one) => one.chat === chat);

  /**
   * Only these folders and the chat's own are compared, since the member may be attaching a file
   * elsewhere in the inbox while the command runs.
   */
  async function foldersNamedBy(call: ToolCall): Promise<string[]> {
    const areas = areasFor(directory, undefined, env);
    const isInInbox = (path: string) => areaOf(areas, path) === "inbox";
    const folders = new Set<string>();
    await judgePlaces(call, call.written, async (place) => {
      if (!isInInbox(place)) return;
      let folder = place;
      while (isInInbox(dirname(folder)) && !(await isExistingDirectory(folder)))
        folder = dirname(folder);
      folders.add(folder);
    });
    return [...folders];
  }

  /**
   * A file that the member uploaded stays, and they still find it among their attachments. One that
   * came within a message gets its original copy back at the agent's next step.
   */
  async function moveOut(entry: string, isNew: boolean): Promise<string> {
    try {
      const moved = await copyUnderFreeName(entry, directory);
      const isUpload = !isNew && !isOrLiesIn(attachments(), entry);
      if (!isUpload) await removeRetrying(entry);
      return `The inbox is for attached files only, so ${entry} was ${isUpload ? "copied" : "moved"} to ${moved}. Use that path from now on.`;
    } catch (error) {
      return `${entry} lies in the inbox, which is for attached files only, and could not be moved (${messageOf(error)}). Save it at the top of ${directory} instead.`;
    }
  }

  return {
    async beforeCall(call) {
      if (call.tool !== "bash") return;
      const { sessionID = "" } = call;
      const chat = await chatOfCall(sessionID).catch(() => sessionID);
      const own = join(attachments(), folderNameOfChat(chat));
      const folders = await foldersNamedBy(call);
      const attached = runningIn(chat)?.entries ?? (await entriesOf([own]));
      const entries = new Map([...attached, ...(await entriesOf(folders))]);
      // The app makes these folders at the first attachment or document, which may come at any moment.
      entries.set(attachments(), undefined);
      entries.set(join(dirname(attachments()), DOCUMENT_COPIES_DIR), undefined);
      running.set(callKey(call), { sessionID, chat, own, folders, entries });
    },

    async afterCall(call, output) {
      const before = call.tool === "bash" && running.get(callKey(call));
      if (!before) return;
      running.delete(callKey(call));
      const folders = new Set(before.folders);
      // The last to end looks for all.
      if (!runningIn(before.chat)) folders.add(before.own);
      for (const [entry, version] of await entriesOf([...folders])) {
        const isNew = !before.entries.has(entry);
        if (isNew || before.entries.get(entry) !== version)
          output.text += `\n\n${await moveOut(entry, isNew)}`;
      }
    },

    /** At each step of the agent, all calls of its last step are over, also refused and stopped ones. */
    sections(agent) {
      for (const [key, { sessionID, chat }] of running) {
        if (agent === sessionID || agent === chat) running.delete(key);
      }
      return {};
    },
  };
}

/**
 * The files and folders directly in the folders, each file with its version. Links are left out: they may
 * lead anywhere.
 */
async function entriesOf(folders: readonly string[]): Promise<Entries> {
  const lists = folders.map((folder) => readdir(folder, { withFileTypes: true }).catch(() => []));
  const entries: Entries = new Map();
  for (const entry of (await Promise.all(lists)).flat()) {
    const path = join(entry.parentPath, entry.name);
    if (entry.isFile()) entries.set(path, await fileVersion(path));
    else if (entry.isDirectory()) entries.set(path, undefined);
  }
  return entries;
}
