// Finds the file or folder that an artifact tool was given. The server accepts every project's files,
// so it is here that a chat is kept to its own.
import type { Stats } from "node:fs";
import { stat } from "node:fs/promises";
import { dirname } from "node:path";
import { exists } from "@ombrelay/foundation/files/look-up";
import { messageOf } from "@ombrelay/foundation/values/errors";
import { readProjectFolders } from "../../core/added-folders/read-record.ts";
import { realPathNow } from "../../core/added-folders/real-place.ts";
import {
  absolutePublishPath,
  resolvePublishFolder,
  resolvePublishTarget,
  type TargetResult,
} from "../../core/artifacts/targets.ts";
import type { ToolContext } from "../engine-hooks.ts";
import type { PresentContext } from "../present/feature.ts";
import { type OwnFile, ownPath } from "../present/own-file.ts";
import { DestinationTaken, placeInWorkspace } from "../present/presenting.ts";
import { toolFailure } from "./tool-failures.ts";

/** The real path and the area of something that the chat may read. It needn't exist. */
export async function chatPath(context: PresentContext, given: string, call: ToolContext) {
  if (!absolutePublishPath({ path: given, directory: context.directory })) {
    throw toolFailure("invalid_path", "The path is not valid.");
  }
  return await ownPath(context, given.trim(), call).catch(async (error: unknown) => {
    // The project's own folder may be gone, as with the program that syncs it.
    const isGone = !(await exists(context.directory));
    throw toolFailure(isGone ? "file_not_found" : "outside_workspace", messageOf(error));
  });
}

/** The page or folder to publish. A file from the scratch folder or the inbox is first put in the workspace. */
export async function pageToPublish(context: PresentContext, given: string, call: ToolContext) {
  const named = await chatPath(context, given, call);
  const found = await stat(named.path).catch(() => undefined);
  if (!found) throw toolFailure("file_not_found", `There is no file at ${named.path}.`);
  const isKeptApart = named.area === "scratch" || named.area === "inbox";
  const path = isKeptApart ? await movedIn(named, found) : named.path;

  const { directory, env } = context;
  const others = await readProjectFolders(directory, env);
  const roots = [directory, ...others].map((folder) => realPathNow(folder, "."));
  const resolveTarget = found.isDirectory() ? resolvePublishFolder : resolvePublishTarget;
  return { ...targetOf(resolveTarget({ path, directory, roots })), isMoved: isKeptApart };
}

async function movedIn(named: OwnFile, found: Stats) {
  const { path } = named;
  if (found.isDirectory()) {
    const message = `${path} is in the ${named.area === "inbox" ? "inbox" : "scratch folder"}, and only a single file is moved from there. Copy the folder into the workspace folder and publish that.`;
    throw toolFailure("folder_not_movable", message);
  }
  if (!found.isFile()) throw toolFailure("not_a_file", `${path} is not a file.`);
  // Nothing is moved that could not be published afterwards.
  targetOf(resolvePublishTarget({ path, directory: "", roots: [dirname(path)] }));
  return await placeInWorkspace(named).catch((error: unknown) => {
    throw error instanceof DestinationTaken
      ? toolFailure("destination_taken", error.message)
      : error;
  });
}

function targetOf(result: TargetResult) {
  if (result.ok) return result.target;
  throw toolFailure(result.code, result.message);
}
