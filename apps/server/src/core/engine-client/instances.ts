// For which folders the server's own engine may have an instance. The engine builds one at the first
// request about a folder, and each runs every connector, so a question about all projects must leave
// out those in which nothing has been done.
import type { WorkspaceInfo } from "../config/workspace-info.ts";
import { normalizeOpencodeDirectory, resolveOpencodeDirectory } from "./engine-folder.ts";

export type EngineInstances = ReturnType<typeof createEngineInstances>;

export function createEngineInstances() {
  let engineUrl: string | undefined;
  const folders = new Set<string>();
  const isOurs = ({ workspaceType, baseUrl }: WorkspaceInfo) =>
    workspaceType !== "remote" && (baseUrl?.trim() || engineUrl) === engineUrl;

  return {
    /** Whether the workspace's chats are in the engine that the server started. */
    isOurs,
    /** Call it for each engine that the server starts; its checks have asked about `folder`. */
    begin(baseUrl: string, folder: string): void {
      engineUrl = baseUrl;
      folders.clear();
      folders.add(normalizeOpencodeDirectory(folder));
    },
    /**
     * Call it for each request, with the engine's path and the folder that it names. A reload doesn't
     * forget a folder: its chats may still be at work.
     */
    note(path: string, folder: string | undefined): void {
      const isAboutFolder = !/^\/+global\//i.test(path);
      if (folder && isAboutFolder) folders.add(normalizeOpencodeDirectory(folder));
    },
    /** Call it when the engine has dropped the instance, and nobody is to work there any more. */
    forget(workspace: WorkspaceInfo): void {
      folders.delete(resolveOpencodeDirectory(workspace) ?? "");
    },
    /** Always true of an engine that the server didn't start, since others may use that one too. */
    has(workspace: WorkspaceInfo): boolean {
      const folder = resolveOpencodeDirectory(workspace);
      return !engineUrl || !isOurs(workspace) || !folder || folders.has(folder);
    },
  };
}
