// Which folder a workspace's engine works in, and how it is written.
import type { WorkspaceInfo } from "../config/workspace-info.ts";

/** The folder every engine call of a workspace names; none for a remote one that names none. */
export function resolveOpencodeDirectory(
  workspace: WorkspaceInfo,
  platform: NodeJS.Platform = process.platform,
): string | undefined {
  const folder =
    workspace.directory?.trim() || (workspace.workspaceType === "remote" ? "" : workspace.path);
  return folder ? normalizeOpencodeDirectory(folder, platform) : undefined;
}

/**
 * The engine keeps a Windows folder's chats under its plain drive path: asked for the
 * extended-length spelling, it answers an empty list.
 */
export function normalizeOpencodeDirectory(
  folder: string,
  platform: NodeJS.Platform = process.platform,
): string {
  if (platform !== "win32") return folder;
  return folder.replace(/^\\\\\?\\/, "").replace(/^\/\/\?\//, "");
}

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
