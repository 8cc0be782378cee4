// The folders that the local server's own files name. The files are only read, and no folder is
// looked at: a network share whose host is gone could hold that up for a minute.
import { join, resolve } from "node:path";
import type { Roots } from "@ombrelay/foundation/layout/folder-layout";
import { fieldsOf, isRecord } from "@ombrelay/foundation/values/plain-object";
import { nonBlank, textOf } from "@ombrelay/foundation/values/texts";
import { defaultWorkspaceName } from "@ombrelay/foundation/workspaces/folder-record";
import { normalizeWorkspacePath } from "@ombrelay/foundation/workspaces/ids";
import { PROJECT_FOLDERS_FILE } from "@ombrelay/foundation/workspaces/project-folders-file";
import type { WorkspaceEntry } from "@ombrelay/types/desktop/workspaces";
import { buildEntry, newEntries } from "./entries.ts";
import { readJsonFile } from "./json-file.ts";
import { normalizeRecoveredWorkspacePath } from "./paths.ts";

async function serverWorkspaces(roots: Roots): Promise<Record<string, unknown>[]> {
  const { workspaces } = fieldsOf((await readJsonFile(roots.server.configFile)).value);
  return Array.isArray(workspaces) ? workspaces.filter(isRecord) : [];
}

const isRemote = ({ workspaceType }: Record<string, unknown>) => workspaceType === "remote";

/** The server's projects as entries of the desktop's list, under the server's ids. */
export async function serverFolders(roots: Roots): Promise<WorkspaceEntry[]> {
  const entries = (await serverWorkspaces(roots)).flatMap((project) => {
    const id = nonBlank(project.id);
    const stored = normalizeRecoveredWorkspacePath(project.path, roots.platform);
    if (!id || !stored || isRemote(project)) return [];
    const path = resolve(stored);
    return buildEntry({
      id,
      name: nonBlank(project.name) ?? defaultWorkspaceName(path),
      displayName: textOf(project.displayName),
      path,
      preset: nonBlank(project.preset),
    });
  });
  return newEntries(entries);
}

/** The folders of every project that the server ran with last, from what it tells the engine. */
export async function lastServedFolders({ server, platform }: Roots): Promise<string[]> {
  const { value } = await readJsonFile(join(server.runtimeDir, PROJECT_FOLDERS_FILE));
  const folders = Object.keys(fieldsOf(value));
  // There, the file has them in lower case.
  return platform === "win32"
    ? Promise.all(folders.map((folder) => normalizeWorkspacePath(folder)))
    : folders;
}

/** The server's remote workspaces, for a list that has lost its own. */
export async function serverRemoteWorkspaces(roots: Roots): Promise<WorkspaceEntry[]> {
  return (await serverWorkspaces(roots)).filter(isRemote).flatMap((workspace) => {
    const id = nonBlank(workspace.id);
    return id ? buildEntry({ ...workspace, id }) : [];
  });
}

/** The folders that projects use besides their own. */
export async function serverExtraFolders(roots: Roots): Promise<string[]> {
  return (await serverWorkspaces(roots))
    .filter((workspace) => !isRemote(workspace))
    .flatMap(({ extraFolders }) => (Array.isArray(extraFolders) ? extraFolders : []))
    .map((folder) => normalizeRecoveredWorkspacePath(folder, roots.platform))
    .filter(Boolean);
}
