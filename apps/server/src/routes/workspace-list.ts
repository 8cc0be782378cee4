// How the routes change the list of workspaces, in memory and in its file. Its first entry is the
// active workspace.

import { createJobQueue } from "@ombrelay/foundation/async/job-queue";
import type { ServerConfig } from "../core/config/server-config.ts";
import type { WorkspaceInfo } from "../core/config/workspace-info.ts";
import { ApiError } from "../core/http/errors.ts";
import { persistServerWorkspaceState } from "../core/workspaces/server-file.ts";
import { serializeWorkspace } from "./serialize-workspace.ts";

type Needs = { config: ServerConfig; onWorkspacesChanged(): void };

export type WorkspaceList = ReturnType<typeof createWorkspaceList>;

export function createWorkspaceList({ config, onWorkspacesChanged }: Needs) {
  // One after another, so that taking back a change can't undo a later one.
  const changes = createJobQueue();

  return {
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
     * Saves what `apply` changes, notifies the list's listeners, and returns the response body that
     * most changes share. `apply` replaces entries and lists: what can't be saved is taken back, since
     * a project whose removal failed must stay usable, and removable once the disk has room.
     */
    async change(apply: () => void) {
      const persisted = await changes.run(async () => {
        const { workspaces, authorizedRoots } = config;
        try {
          apply();
          return await persistServerWorkspaceState(config, { workspaces, authorizedRoots });
        } catch (error) {
          config.workspaces = workspaces;
          config.authorizedRoots = authorizedRoots;
          throw error;
        }
      });
      onWorkspacesChanged();
      const workspaces = await Promise.all(
        config.workspaces.map((workspace) => serializeWorkspace(workspace, config.scratchRoot)),
      );
      return { activeId: workspaces[0]?.id ?? null, workspaces, persisted };
    },
  };
}

/** What the audit log names as changed. */
export const placeOf = ({ path, baseUrl }: WorkspaceInfo): string => path || baseUrl || "workspace";
