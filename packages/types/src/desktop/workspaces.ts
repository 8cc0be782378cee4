// The desktop's list of projects and remote workspaces, and the record it keeps for each folder.
import type { ExecResult } from "./exec-result.ts";

export type WorkspaceEntry = {
  id: string;
  name: string;
  /** A project's folder; for a remote workspace its folder on the other side, or "". */
  path: string;
  preset: string;
  workspaceType: "local" | "remote";
  /** A remote engine ("opencode"), or a workspace of another computer's local server. */
  remoteType: "opencode" | "ombrelay" | null;
  baseUrl: string | null;
  directory: string | null;
  /** The member's own name for the workspace. */
  displayName: string | null;
  /** The remote local server's address, without the mount of a workspace. */
  ombrelayHostUrl: string | null;
  ombrelayToken: string | null;
  ombrelayClientToken: string | null;
  ombrelayHostToken: string | null;
  /** The id and the name that the remote local server gives the workspace. */
  ombrelayWorkspaceId: string | null;
  ombrelayWorkspaceName: string | null;
  // Stored for the window; the desktop gives them no meaning.
  sandboxBackend: string | null;
  sandboxRunId: string | null;
  sandboxContainerName: string | null;
};

export type WorkspaceList = {
  /** The workspace the member chose; "" when none. It may name an id that is not listed. */
  selectedId: string;
  /** The workspace the runtime runs for. */
  watchedId: string | null;
  /** The selection under an older name. */
  activeId: string | null;
  workspaces: WorkspaceEntry[];
  // A list that was just written repeats both ids under the names the previous release reads.
  selectedWorkspaceId?: string;
  watchedWorkspaceId?: string;
};

export type RemoteWorkspaceInput = { baseUrl: string } & Partial<
  Omit<WorkspaceEntry, "id" | "name" | "path" | "preset" | "workspaceType" | "baseUrl">
>;

/** A project folder's record. The window may store further fields in it. */
export type WorkspaceOmbrelayConfig = {
  version: number;
  workspace: { name: string; createdAt: number; preset: string | null } | null;
  authorizedRoots: string[];
  reload: unknown;
  [field: string]: unknown;
};

export type WorkspaceExport = {
  outputPath: string;
  /** How many files were packed. */
  included: number;
  /** The files left out because their names mark them as secrets. */
  excluded: string[];
};

export type WorkspaceCommands = {
  workspaceBootstrap(): WorkspaceList;
  workspaceSetSelected(workspaceId: string): WorkspaceList;
  workspaceSetRuntimeActive(workspaceId: string | null): WorkspaceList;
  workspaceCreate(input: { folderPath: string; name?: string; preset?: string }): WorkspaceList;
  workspaceCreateRemote(input: RemoteWorkspaceInput): WorkspaceList;
  workspaceUpdateRemote(input: { workspaceId: string } & Partial<WorkspaceEntry>): WorkspaceList;
  workspaceUpdateDisplayName(input: {
    workspaceId: string;
    displayName?: string | null;
  }): WorkspaceList;
  workspaceForget(workspaceId: string): WorkspaceList;
  workspaceAddAuthorizedRoot(input: {
    workspacePath: string;
    folderPath?: string;
    authorizedRoot?: string;
  }): ExecResult;
  workspaceOmbrelayRead(input: { workspacePath: string }): WorkspaceOmbrelayConfig;
  workspaceOmbrelayWrite(input: {
    workspacePath: string;
    config?: WorkspaceOmbrelayConfig;
  }): ExecResult;
  workspaceExportConfig(input: { workspaceId: string; outputPath: string }): WorkspaceExport;
  workspaceImportConfig(input: {
    archivePath: string;
    targetDir: string;
    name?: string;
  }): WorkspaceList;
  /** Makes a new, empty folder for a project of that name and returns its path. */
  createProjectFolder(name: string): string;
  /** Removes the list and the bootstrap settings. */
  resetOmbrelayState(): void;
};
