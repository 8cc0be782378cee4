/** A workspace as the server holds it: a project's folder here, or one on another machine. */
export type WorkspaceInfo = {
  id: string;
  name: string;
  /** A project's folder; for a remote workspace its folder over there, or "". */
  path: string;
  extraFolders?: string[];
  skillButtons?: string[];
  repositoryNoteDismissed?: true;
  preset: string;
  /** "remote"; any other value means a project on this computer. */
  workspaceType: string;
  remoteType?: string;
  baseUrl?: string;
  directory?: string;
  displayName?: string;
  ombrelayHostUrl?: string;
  ombrelayToken?: string;
  ombrelayWorkspaceId?: string;
  ombrelayWorkspaceName?: string;
  sandboxBackend?: string;
  sandboxRunId?: string;
  sandboxContainerName?: string;
  opencodeUsername?: string;
  opencodePassword?: string;
  /** Set while the project's folder is unreachable; never stored. */
  missing?: true;
};

/** Whether the workspace is a folder of this computer. */
export const isProject = ({ workspaceType, path }: Pick<WorkspaceInfo, "workspaceType" | "path">) =>
  workspaceType !== "remote" && path.trim() !== "";
