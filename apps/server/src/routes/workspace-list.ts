// How the routes change the list of workspaces: synchronously in memory, and then saved. Its first
// entry is the active workspace.

import type { ServerConfig } from "../core/config/server-config.ts";
import type { WorkspaceInfo } from "../core/config/workspace-info.ts";
import { ApiError } from "../core/http/errors.ts";
import { persistServerWorkspaceState } from "../core/workspaces/server-file.ts";
import { serializeWorkspace } from "./serialize-workspace.ts";

type Needs = { config: ServerConfig; onWorkspacesChanged(): void };

export type WorkspaceList = ReturnType<typeof createWorkspaceList>;

export const createWorkspaceList = ({ config, onWorkspacesChanged }: Needs) => ({
  /** The entry itself, since a resolved workspace is a copy. Another request may have removed it. */
  entryOf({ id }: WorkspaceInfo): WorkspaceInfo {
    const entry = config.workspaces.find((workspace) => workspace.id === id);
    if (entry) return entry;
    throw new ApiError(404, "workspace_not_found", "Workspace not found");
  },

  /** Makes the entry the active workspace, in place of any other with its id. */
  putFirst(entry: WorkspaceInfo): void {
    config.workspaces = [entry, ...config.workspaces.filter(({ id }) => id !== entry.id)];
  },

  /**
   * Saves the list, notifies its listeners, and returns the response body that most changes share.
   */
  async save() {
    const persisted = await persistServerWorkspaceState(config);
    onWorkspacesChanged();
    const workspaces = await Promise.all(
      config.workspaces.map((workspace) => serializeWorkspace(workspace, config.scratchRoot)),
    );
    return { activeId: workspaces[0]?.id ?? null, workspaces, persisted };
  },
});

/** What the audit log names as changed. */
export const placeOf = ({ path, baseUrl }: WorkspaceInfo): string => path || baseUrl || "workspace";
