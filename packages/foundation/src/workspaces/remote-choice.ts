// How to ask another computer's local server for its workspaces, and which of them is meant.
import { fieldsOf, isRecord } from "../values/plain-object.ts";
import { nonBlank } from "../values/texts.ts";

/** For the whole exchange, the body included. */
export const DISCOVERY_LIMIT_MS = 8000;

export function discoveryRequest(
  hostUrl: string,
  credentials: { token?: unknown; hostToken?: unknown },
): { address: string; headers: Record<string, string> } {
  const [token, hostToken] = [nonBlank(credentials.token), nonBlank(credentials.hostToken)];
  return {
    address: `${hostUrl.replace(/\/+$/, "")}/workspaces`,
    headers: {
      ...(token && { Authorization: `Bearer ${token}` }),
      ...(hostToken && { "X-Ombrelay-Host-Token": hostToken }),
    },
  };
}

/** The workspace of the folder; without a folder the active one, else the first. */
export function selectOmbrelayWorkspaceForConnection(answer: unknown, directory?: string) {
  const { items, workspaces, activeId } = fieldsOf(answer);
  const list = [items, workspaces].find(Array.isArray)?.filter(isRecord) ?? [];
  if (!directory) return list.find(({ id }) => id && id === activeId) ?? list[0];
  return list.find((workspace) =>
    [workspace.directory, workspace.path, fieldsOf(workspace.opencode).directory]
      .map(nonBlank)
      .some((folder) => folder !== undefined && comparable(folder) === comparable(directory)),
  );
}

/** Another computer's folder may be written with either separator. */
const comparable = (folder: string) => folder.trim().replaceAll("\\", "/").replace(/\/+$/, "");

export function ombrelayWorkspaceDisplayName(workspace: unknown): string | undefined {
  const { displayName, ombrelayWorkspaceName, name, id } = fieldsOf(workspace);
  return [displayName, ombrelayWorkspaceName, name, id].map(nonBlank).find(Boolean);
}
