// Which folder a workspace's engine works in, and how it is written.
import { WAKING_MS } from "@ombrelay/foundation/files/patient-looks";
import { pathTextOf } from "@ombrelay/foundation/values/texts";
import type { WorkspaceInfo } from "../config/workspace-info.ts";
import { assertAnswers } from "../real-paths/real-paths.ts";

/**
 * The folder that every engine call of a workspace names; undefined for a remote workspace without
 * one.
 */
export function resolveOpencodeDirectory(
  workspace: WorkspaceInfo,
  platform: NodeJS.Platform = process.platform,
): string | undefined {
  const folder =
    pathTextOf(workspace.directory) ?? (workspace.workspaceType === "remote" ? "" : workspace.path);
  return folder ? normalizeOpencodeDirectory(folder, platform) : undefined;
}

/**
 * The engine stores a Windows folder's chats under its plain drive path, and returns an empty list
 * for the extended-length form.
 */
export function normalizeOpencodeDirectory(
  folder: string,
  platform: NodeJS.Platform = process.platform,
): string {
  if (platform !== "win32") return folder;
  return folder.replace(/^\\\\\?\\/, "").replace(/^\/\/\?\//, "");
}

/**
 * Call it before the engine begins to work in a folder. Our plugins there look at the chat's folder
 * synchronously, so on a silent drive the agent would hang in every project.
 */
export const assertEngineCanWorkIn = (folder: string): Promise<void> =>
  assertAnswers(folder, WAKING_MS);

/** An engine's body as a value: parsed when it is JSON, else its text; none when blank. */
export function parseOpencodeErrorBody(text: string): unknown {
  const body = text.trim();
  if (!body) return undefined;
  try {
    return JSON.parse(body);
  } catch {
    return body;
  }
}
