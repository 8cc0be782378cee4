// The folders that the local server's own configuration file names. The file is only read, and no
// folder is looked at: a network share whose host is gone could hold that up for a minute.
import { resolve } from "node:path";
import type { Roots } from "@ombrelay/foundation/layout/folder-layout";
import { fieldsOf, isRecord } from "@ombrelay/foundation/values/plain-object";
import { nonBlank, textOf } from "@ombrelay/foundation/values/texts";
import { defaultWorkspaceName } from "@ombrelay/foundation/workspaces/folder-record";
import type { WorkspaceEntry } from "@ombrelay/types/desktop/workspaces";
import { buildEntry, newEntries } from "./entries.ts";
import { readJsonFile } from "./json-file.ts";
import { normalizeRecoveredWorkspacePath } from "./paths.ts";

async function serverProjects(roots: Roots): Promise<Record<string, unknown>[]> {
  const { workspaces } = fieldsOf((await readJsonFile(roots.server.configFile)).value);
  if (!Array.isArray(workspaces)) return [];
  return workspaces.filter(isRecord).filter(({ workspaceType }) => workspaceType !== "remote");
}

/** The server's projects as entries of the desktop's list, under the server's ids. */
export async function serverFolders(roots: Roots): Promise<WorkspaceEntry[]> {
  const entries = (await serverProjects(roots)).flatMap((project) => {
    const id = nonBlank(project.id);
    const stored = normalizeRecoveredWorkspacePath(project.path, roots.platform);
    if (!id || !stored) return [];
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

/** The folders that projects use besides their own. */
export async function serverExtraFolders(roots: Roots): Promise<string[]> {
  return (await serverProjects(roots))
    .flatMap(({ extraFolders }) => (Array.isArray(extraFolders) ? extraFolders : []))
    .map((folder) => normalizeRecoveredWorkspacePath(folder, roots.platform))
    .filter(Boolean);
}
