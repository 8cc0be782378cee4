// The tool with which the agent hands the member a finished file, and the prompt section about it.
import { constants } from "node:fs";
import { copyFile, lstat } from "node:fs/promises";
import { basename, join, relative, sep } from "node:path";
import { digestOfFile } from "@ombrelay/foundation/files/digest";
import { removeRetrying } from "@ombrelay/foundation/files/remove-entries";
import { errorCodeOf, messageOf } from "@ombrelay/foundation/values/errors";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { textOf } from "@ombrelay/foundation/values/texts";
import * as z from "zod";
import { inboxDirFor, scratchWording } from "../../agent/environment/scratch-and-inbox.ts";
import { PROMPT_SECTIONS } from "../../agent/prompts/section-texts.ts";
import type { EngineClient, ToolContext } from "../engine-hooks.ts";
import { OutsideChat } from "../folder-guards/guards.ts";
import { callLocalServer } from "../loopback-call.ts";
import { createPublishSentences } from "../publish/prompt-sentences.ts";
import type { PresentContext, PresentFeature } from "./feature.ts";
import { type OwnFile, ownFile } from "./own-file.ts";

/**
 * Ties the tool to its prompt section. A call resolves the path, puts the file in the workspace,
 * then tells the local server. The file is placed first, so a failed hand-over doesn't undo a
 * move.
 */
export function createPresenting(context: PresentContext): PresentFeature {
  const { directory, env, client, chatOfCall } = context;
  const publishSentences = createPublishSentences(context);
  // Stays undefined until the first prompt is built, then holds for the life of this feature.
  let places: { inbox: string; scratch: string } | undefined;

  async function present(args: Record<string, unknown>, call: ToolContext): Promise<string> {
    const given = String(args["path"]);
    // Only the refusal for a place outside the chat is reworded with advice; others, such as a
    // missing file, pass through unchanged.
    const file = await ownFile(context, given, call).catch((error) => {
      if (!(error instanceof OutsideChat)) throw error;
      throw new Error(
        `${given} is not in this chat's own folder, ${directory}. If the member wants it where it is, tell them its path. Otherwise copy it into that folder and present the copy.`,
      );
    });
    const placed = await placeInWorkspace(file);
    // The server gets forward slashes on Windows too: "sub\own.md" is sent as "sub/own.md".
    const path = relative(file.areas.workspace, placed).replaceAll(sep, "/");
    // The turn is looked up with the call's own session and message ids, while the chat's id comes
    // from chatOfCall.
    const chat = {
      sessionId: await chatOfCall(call.sessionID),
      turnId: await turnOf(client, call),
    };
    const body = { directory, path, title: args["title"], ...chat };
    await callLocalServer("/artifacts/presented", { body, env, signal: call.abort }).catch(
      (error) => {
        // Names the new place, since a scratch file is no longer at the path the agent gave.
        // Presenting that place again leaves the file where it is.
        throw new Error(`The file is at ${placed}, but presenting it failed: ${messageOf(error)}`);
      },
    );
    // Reached only once the server has accepted the file.
    call.metadata({ path, title: args["title"] });
    const isMoved = placed !== file.path;
    return `Presented ${path} to the member.${isMoved ? ` It is now at ${placed}; use that path from now on.` : ""}`;
  }

  return {
    tools: {
      present: {
        description:
          "Hands a finished file to the member, who can then open it in the app. The file must lie in the workspace folder: one from the scratch folder is moved to its top first, and one from the inbox is copied there.",
        args: {
          path: z.string().min(1).describe("The path of the file"),
          title: z.string().optional().describe("A short title in the member's language"),
        },
        execute: present,
      },
    },

    async sections() {
      // Found once, since that looks at the chat's folder, whose drive may go silent during a turn.
      places ??= { inbox: inboxDirFor(directory, env), scratch: scratchWording(directory, env) };
      const values: Record<string, string> = { publish: await publishSentences(), ...places };
      // A name without a value becomes empty text. As a function, it also keeps a "$" in a
      // folder's path from being read as a replacement pattern.
      const filled = (_place: string, name: string) => values[name] ?? "";
      return { artifacts: PROMPT_SECTIONS.artifacts.replace(/\{\{(\w+)\}\}/g, filled) };
    },
  };
}

/**
 * A class of its own, so that callers can tell a taken name from a failed copy.
 */
export class DestinationTaken extends Error {
  override name = "DestinationTaken";
}

/**
 * Returns the file's path in the workspace folder. A file from the scratch folder is moved to its top
 * and one from the inbox is copied there, but never over a different file.
 */
export async function placeInWorkspace({ path, area, areas }: OwnFile): Promise<string> {
  if (area === "workspace") return path;
  // A file can be readable and still lie in no area, as one in an added folder does.
  if (!area) {
    throw new Error(
      `${path} is not in this chat's own folder, ${areas.workspace}. Tell the member its path instead.`,
    );
  }
  // Subfolders are dropped, so "a/x.md" and "b/x.md" from scratch compete for one name.
  const target = join(areas.workspace, basename(path));
  try {
    // EXCL makes the check and the creation one step, so a file that appears meanwhile isn't
    // overwritten. FICLONE shares the data where the file system can and otherwise copies it.
    await copyFile(path, target, constants.COPYFILE_EXCL | constants.COPYFILE_FICLONE);
  } catch (error) {
    if (errorCodeOf(error) !== "EEXIST") throw error;
    // lstat doesn't follow links, so a link at the target counts as different even if it leads to
    // equal content. Equal digests let a repeated call succeed.
    const isSame =
      (await lstat(target)).isFile() && (await digestOfFile(target)) === (await digestOfFile(path));
    if (!isSame) {
      throw new DestinationTaken(
        `${target} is not the same file as ${path}, so it was left as it is. Save yours in the workspace folder under another name, or write over that file if you mean to revise it.`,
      );
    }
  }
  // A virus scanner holds new files for a moment on Windows.
  if (area === "scratch") await removeRetrying(path);
  // If removing the scratch file throws, the copy stays; the next call finds equal content there
  // and tries the removal again.
  return target;
}

/** Identifies the turn of a tool call by the user message that it replies to. */
export async function turnOf(
  client: EngineClient,
  { sessionID, messageID }: Pick<ToolContext, "sessionID" | "messageID">,
): Promise<string | undefined> {
  // Encoded so that no character in an id can change the request's path.
  const [chat, message] = [sessionID, messageID].map(encodeURIComponent);
  const { data } = await client.call("GET", `/session/${chat}/message/${message}`);
  return textOf(fieldsOf(fieldsOf(data)["info"])["parentID"]);
}
