// How the routes change the list of workspaces, whose first entry is the active one.

import type { ServerConfig } from "../core/config/server-config.ts";
import type { WorkspaceInfo } from "../core/config/workspace-info.ts";
import { ApiError } from "../core/http/errors.ts";
import { persistServerWorkspaceState, type ServedChange } from "../core/workspaces/server-file.ts";
import { serializeWorkspace } from "./serialize-workspace.ts";

type Needs = { config: ServerConfig; onWorkspacesChanged(): void };

/** Makes the change, notifies the list's listeners, and returns the response body that most changes share. */
export type ChangeWorkspaces = ReturnType<typeof createWorkspaceChange>;

export const createWorkspaceChange =
  ({ config, onWorkspacesChanged }: Needs) =>
  async (change: ServedChange) => {
    const persisted = await persistServerWorkspaceState(config, change);
    onWorkspacesChanged();
    const workspaces = await Promise.all(
      config.workspaces.map((workspace) => serializeWorkspace(workspace, config.scratchRoot)),
    );
    return { activeId: workspaces[0]?.id ?? null, workspaces, persisted };
  };

/** The entry itself, since a resolved workspace is a copy. Another request may have removed it. */
export function entryOf(workspaces: readonly WorkspaceInfo[], { id }: WorkspaceInfo) {
  const entry = workspaces.find((workspace) => workspace.id === id);
  if (entry) return entry;
  throw new ApiError(404, "workspace_not_found", "Workspace not found");
}

/** Makes the entry the active workspace, in place of any other with its id. */
export const withFirst = (workspaces: readonly WorkspaceInfo[], entry: WorkspaceInfo) => [
  entry,
  ...workspaces.filter(({ id }) => id !== entry.id),
];

/** What the audit log names as changed. */
export const placeOf = ({ path, baseUrl }: WorkspaceInfo): string => path || baseUrl || "workspace";
