// The desktop's own list of projects and remote workspaces, with the folder records and the bootstrap
// settings beside it. The local server keeps a list of its own, whose folders this one adopts: the
// window makes new projects through the server alone.

import { mkdir } from "node:fs/promises";
import { APP_IDENTITY } from "@ombrelay/foundation/build/build-identity";
import { assertDriveAnswers } from "@ombrelay/foundation/files/patient-looks";
import { holdsPlenvoFolders } from "@ombrelay/foundation/layout/own-folders";
import { isSwitchedOn } from "@ombrelay/foundation/process/app-variables";
import { nonBlank } from "@ombrelay/foundation/values/texts";
import { defaultWorkspaceOmbrelayConfig } from "@ombrelay/foundation/workspaces/folder-record";
import { findProjectOfFolder } from "@ombrelay/foundation/workspaces/ids";
import type { WorkspaceEntry, WorkspaceList } from "@ombrelay/types/desktop/workspaces";
import { readAppLanguage } from "../runtime/stored-settings.ts";
import type { ShowMessageBox } from "./archive/consent.ts";
import { type BootstrapSettingsNeeds, createBootstrapSettings } from "./bootstrap-settings.ts";
import {
  isSameFolder,
  isSameWorkspace,
  newEntries,
  projectEntry,
  projectPathOf,
} from "./entries.ts";
import { createFolderRecords } from "./folder-records.ts";
import { type JsonFile, readJsonFile } from "./json-file.ts";
import { createListFile } from "./list-file.ts";
import { createLostListNotice } from "./lost-lists.ts";
import { normalizeLocalWorkspacePath } from "./paths.ts";
import { createRemoteWorkspaces, type InternetFetch } from "./remote-workspaces.ts";
import { requiredFolder, requiredText } from "./required-text.ts";
import {
  lastServedFolders,
  serverExtraFolders,
  serverFolders,
  serverRemoteWorkspaces,
} from "./server-folders.ts";
import { createStartedFolders } from "./started-folders.ts";

type Needs = BootstrapSettingsNeeds & { fetch: InternetFetch; showMessageBox: ShowMessageBox };

/** A record as the page sent it. */
type Input = Record<string, unknown>;

export type WorkspaceStore = ReturnType<typeof createWorkspaceStore>;

/**
 * Joins the parts that share one set of roots into a single object. Changes to the list go through
 * list.change, whose callback gets the current list and returns the next one. What depends on the
 * list's present content is therefore worked out inside the callback, not before it.
 */
export function createWorkspaceStore({ fetch, showMessageBox, ...needs }: Needs) {
  const { roots } = needs;
  const records = createFolderRecords(roots);
  const bootstrap = createBootstrapSettings(needs);
  const startedFolders = createStartedFolders(roots);
  const tellOfLoss = createLostListNotice({
    showMessageBox,
    readLanguage: () => readAppLanguage(roots),
  });
  // The list file calls recover when it has no usable list to read; as a function declaration,
  // recover can be named here before its own lines.
  const list = createListFile({ path: roots.desktop.workspacesFile, recover, tellOfLoss });

  // Rebuilds the entries in order of use: started folders, the latest first, then those last
  // served, then the server's other projects, and remote workspaces at the end. With b started at
  // 9 and a at 5, a and "unplugged" last served, and the server knowing c and b, the projects come
  // out as b, a, unplugged, c.
  async function recover({ found }: JsonFile): Promise<WorkspaceEntry[]> {
    if (isSwitchedOn("OMBRELAY_DESKTOP_DISABLE_WORKSPACE_RECOVERY")) return [];
    const started = await startedFolders.existing();
    // No list and no started folder means a first start, not a loss, so nothing is rebuilt even if
    // the server has projects.
    if (found === "missing" && started.length === 0) return [];
    const known = await serverFolders(roots);
    // A folder that the server knows takes the server's entry, with its id and name; another gets
    // a fresh entry. Repeats are still in here, and newEntries drops them below.
    const projects = [...started, ...(await lastServedFolders(roots))].map(
      (folder) => known.find(({ path }) => isSameFolder(path, folder)) ?? projectEntry(folder),
    );
    return [...newEntries([...projects, ...known]), ...(await serverRemoteWorkspaces(roots))];
  }

  const findEntry = async (id: string) =>
    (await list.read()).workspaces.find((entry) => entry.id === id);

  /** Adds the server's projects that the list lacks, and returns how many those were. */
  async function adoptServerFolders(): Promise<number> {
    const { configFile } = roots.server;
    const file = await readJsonFile(configFile);
    // A missing server file is normal and passes in silence; one that is damaged or unreadable is
    // reported, and adoption goes on with what could be read.
    if (file.found !== "whole" && file.found !== "missing") tellOfLoss(configFile, file);
    // This first look spares the list a change when there is nothing to add.
    const missing = newEntries(await serverFolders(roots), (await list.read()).workspaces);
    if (missing.length === 0) return 0;
    // Compared again with the list as it is now, since another change may have added the same
    // projects after the first look. The ids pass through, so the selection stays.
    await list.change(({ workspaces, ...ids }) => ({
      ...ids,
      workspaces: [...workspaces, ...newEntries(missing, workspaces)],
    }));
    return missing.length;
  }

  async function listProjects(): Promise<WorkspaceEntry[]> {
    // The runtime starts with these. A list that can't be changed must not keep it from starting.
    const unlisted = await adoptServerFolders().then(
      () => [],
      (error: unknown) => {
        console.warn("[workspaces] could not take in the server's folders", error);
        // Folders that couldn't be saved to the list are still part of this one answer.
        return serverFolders(roots);
      },
    );
    const { workspaces } = await list.read();
    // After a successful adoption unlisted is empty, as the list just read holds those projects
    // already. The filter leaves out entries without a project folder, such as remote workspaces.
    return [...workspaces, ...newEntries(unlisted, workspaces)].filter(projectPathOf);
  }

  const listLocalWorkspacePaths = async () => (await listProjects()).map(projectPathOf);

  async function projectFolderOf(path: string): Promise<string> {
    // Links and "~" are resolved before the check, so a link into the app's own data is refused
    // like the direct path. Callers do this before they create anything, and a refused folder is
    // never made.
    const folder = await normalizeLocalWorkspacePath(path, roots.realHome);
    if (!(await holdsPlenvoFolders(roots, folder))) return folder;
    throw new Error(
      `The folder holds ${APP_IDENTITY.displayName}'s own folders, so it cannot be a project`,
    );
  }

  /** Lists the project in place of any entry of its folder, whose id and path it keeps. */
  const addProject = (added: WorkspaceEntry) =>
    list.change(async (current) => {
      // Looked up inside the change, so that a project added just before is seen. A folder made as
      // "~/link/site" and again as "~/real/site", where link leads to real, stays one entry: it
      // has the second name but the first id and path.
      const known = await findProjectOfFolder(current.workspaces.filter(projectPathOf), added.path);
      const project = known ? { ...added, id: known.id, path: known.path } : added;
      // The old entry is taken out and the project goes to the end of the list, selected and
      // watched.
      const others = current.workspaces.filter((old) => !isSameWorkspace(old, project));
      const { id } = project;
      return { ...current, selectedId: id, watchedId: id, workspaces: [...others, project] };
    });

  return {
    ...records,
    ...bootstrap,
    ...createRemoteWorkspaces({ list, fetch }),
    readWorkspaceState: list.read,
    recordStartedFolder: startedFolders.record,
    adoptServerFolders,
    listProjects,
    listLocalWorkspacePaths,

    /** The projects' folders, then the other folders that projects use. */
    listMemberFolders: async (): Promise<string[]> => [
      ...(await listLocalWorkspacePaths()),
      ...(await serverExtraFolders(roots)),
    ],

    /** An id that names no entry is selected all the same. */
    setSelectedWorkspace: (selectedId: string) =>
      // One change, so that of two quick selections the later one holds.
      list.change(async ({ workspaces, ...ids }) => {
        // A blank id clears the selection and needs no look at the server's file.
        const isListed =
          !selectedId.trim() || workspaces.some(({ id }) => id === selectedId.trim());
        // The window may select a project that the server has only just made. All the server's
        // projects that the list lacks are then taken in, not just the selected one.
        const adopted = isListed ? [] : newEntries(await serverFolders(roots), workspaces);
        return { ...ids, selectedId, workspaces: [...workspaces, ...adopted] };
      }),

    // A missing or blank id means that no workspace is watched, stored as null; the selection
    // isn't touched.
    setRuntimeActiveWorkspace: (id: string | undefined) =>
      list.change((current) => ({ ...current, watchedId: id && nonBlank(id) ? id : null })),

    /** For a boot that had to take another workspace than the selected one. */
    setBootedWorkspace: (id: string) =>
      list.change((current) => ({ ...current, selectedId: id, watchedId: id })),

    // The list comes last: if the folder or its record can't be written, no entry is left pointing
    // to a half-made project.
    async createWorkspace(input: Input): Promise<WorkspaceList> {
      const folder = await projectFolderOf(requiredFolder(input, "folderPath"));
      await mkdir(folder, { recursive: true });
      const project = projectEntry(folder, input);
      const record = defaultWorkspaceOmbrelayConfig(folder, project.preset);
      await records.writeWorkspaceOmbrelayConfig(folder, record);
      return addProject(project);
    },

    async updateWorkspaceDisplayName(input: Input): Promise<WorkspaceList> {
      const id = requiredText(input, "workspaceId");
      // Anything but a string clears the display name, while an empty string is stored as it is.
      // An id that no entry has leaves the entries as they were.
      const displayName = typeof input.displayName === "string" ? input.displayName : null;
      return list.change(({ workspaces, ...ids }) => ({
        ...ids,
        workspaces: workspaces.map((entry) =>
          entry.id === id ? { ...entry, displayName } : entry,
        ),
      }));
    },

    /** The folder, its record and the server's own list stay as they are. */
    async forgetWorkspace(id: string): Promise<WorkspaceList> {
      if (!id) throw new Error("workspaceId is required");
      let folder: string | undefined;
      const written = await list.change(({ selectedId, watchedId, workspaces, activeId }) => {
        // Noted in the same change that removes the entry, since the folder can't be found from
        // the list afterwards. It stays undefined for an unknown id or an entry without a project
        // folder.
        folder = workspaces.filter((entry) => entry.id === id).map(projectPathOf)[0];
        return {
          selectedId: selectedId === id ? "" : selectedId,
          watchedId: watchedId === id ? null : watchedId,
          activeId,
          workspaces: workspaces.filter((entry) => entry.id !== id),
        };
      });
      // Only once the list is written. recover starts from these folders, so a start time left
      // behind could bring the project back after a loss.
      if (folder) await startedFolders.forget(folder);
      return written;
    },

    async exportConfig(input: Input) {
      const id = requiredText(input, "workspaceId");
      const outputPath = requiredText(input, "outputPath");
      const workspace = await findEntry(id);
      if (!workspace) throw new Error("Unknown workspaceId");
      // Fails before the export begins if the drive doesn't answer.
      await assertDriveAnswers(workspace.path);
      const { exportWorkspaceConfig } = await import("./archive/export.ts");
      return exportWorkspaceConfig({ workspace, outputPath });
    },

    async importConfig(input: Input): Promise<WorkspaceList> {
      const archivePath = requiredText(input, "archivePath");
      // Checked before the archive is opened, so nothing is unpacked into a folder that can't be a
      // project.
      const targetDir = await projectFolderOf(requiredFolder(input, "targetDir"));
      const { importWorkspaceConfig } = await import("./archive/import.ts");
      const { workspaceName: name, preset } = await importWorkspaceConfig(
        { archivePath, targetDir, name: nonBlank(input.name) },
        { roots, records, showMessageBox },
      );
      // Listed only after the import succeeded, under the name and preset it returned. The null
      // display name also replaces the one of an entry that had this folder before.
      return addProject({ ...projectEntry(targetDir, { name, preset }), displayName: null });
    },

    async resetOmbrelayState(): Promise<void> {
      // Takes the kept damaged copy along with the list. If this fails, the bootstrap settings
      // stay as they were.
      await list.remove();
      await bootstrap.clearDesktopBootstrapConfig();
    },
  };
}
