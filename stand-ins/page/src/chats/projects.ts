// The member's projects. The shell keeps the list and the selection, and the server must know each
// project too, so every change goes to both.

import { CHAT_FOLDER_NAME } from "@ombrelay/types/chat-folder";
import type { DesktopBridge } from "@ombrelay/types/desktop/bridge";
import { createSavedStore, createStore } from "../app/store.ts";
import type { Server } from "../clients/server.ts";

export type Project = {
  id: string;
  name: string;
  path: string;
  /** The other folders that its chats may use. */
  extraFolders: string[];
  /** Its folder can't be reached. */
  missing: boolean;
  /** No project of the member's: the folder in which chats without a project run. */
  isChatFolder: boolean;
};

/** What the member reads in place of the project's chats while its folder is missing. */
export const whyNoChats = ({ path }: Project) =>
  `The folder ${path} can't be reached. Its chats come back when it does.`;

type Served = { id: string; path: string; missing?: boolean; extraFolders?: string[] };
type Needs = { bridge: DesktopBridge; server: Server };
export type Projects = ReturnType<typeof createProjects>;

export function createProjects({ bridge: { invokeDesktop }, server }: Needs) {
  const list = createStore<Project[]>([]);
  const selection = createSavedStore("selected-project", "");
  const selectedBeforeLoad = selection.get();

  const find = (id: string | undefined) => list.get().find((project) => project.id === id);
  /** The projects whose folder is there, the selected one first. */
  function reachable() {
    const isSelected = ({ id }: Project) => Number(id === selection.get());
    const found = list.get().filter(({ missing }) => !missing);
    return found.sort((one, other) => isSelected(other) - isSelected(one));
  }
  const chatFolderPath = async () =>
    invokeDesktop("__joinPath", await invokeDesktop("__homeDir"), CHAT_FOLDER_NAME);

  // The app keeps real paths. Where the home folder is a link, only the name is the same.
  const isChatFolder = (path: string) => path.split(/[\\/]/).at(-1) === CHAT_FOLDER_NAME;

  async function refresh() {
    const [kept, served] = await Promise.all([
      invokeDesktop("workspaceBootstrap"),
      server.ask<{ items: Served[] }>("GET /workspaces"),
    ]);
    selection.set(kept.selectedId);
    const next = kept.workspaces
      .filter(({ workspaceType }) => workspaceType === "local")
      .map(({ id, name, displayName, path }) => ({
        id,
        path,
        name: isChatFolder(path) ? "No project" : (displayName ?? name),
        extraFolders: served.items.find((one) => one.id === id)?.extraFolders ?? [],
        missing: !served.items.some((one) => one.id === id && !one.missing),
        isChatFolder: isChatFolder(path),
      }));
    if (JSON.stringify(next) !== JSON.stringify(list.get())) list.set(next);
  }

  /** Makes the folder a project and returns its id. */
  async function add(folderPath: string, name?: string) {
    // The server goes first: it refuses a folder that can't be a project.
    const { activeId } = await server.ask<{ activeId: string }>("POST /workspaces/local", {
      folderPath,
      name,
    });
    await invokeDesktop("workspaceCreate", { folderPath, name });
    await refresh();
    return activeId;
  }

  return {
    list,
    find,
    refresh,
    add,
    reachable,
    /** The selected project, else the first that can be reached. */
    usual: () => reachable().at(0),
    /** Returns the id for chats without a project; their folder is made at its first use. */
    async ensureChatFolder() {
      const known = list.get().find(({ isChatFolder, missing }) => isChatFolder && !missing);
      if (known) return known.id;
      const folderPath = await chatFolderPath();
      // Of the two, only the shell makes a folder that isn't there.
      await invokeDesktop("workspaceCreate", { folderPath });
      return add(folderPath);
    },
    /** Whether the app's start, not a page, selected another project than the one used last. */
    wasSelectedByStart: () => ![selection.get(), ""].includes(selectedBeforeLoad),
    async select(id: string) {
      if (id === selection.get()) return;
      selection.set(id);
      await invokeDesktop("workspaceSetSelected", id);
    },
    async rename(id: string, displayName: string) {
      await server.ask(`PATCH /workspaces/${id}/display-name`, { displayName });
      await invokeDesktop("workspaceUpdateDisplayName", { workspaceId: id, displayName });
      await refresh();
    },
    async forget(id: string) {
      await server.ask(`DELETE /workspaces/${id}`).catch((error) => {
        if (error.status !== 404) throw error;
      });
      await invokeDesktop("workspaceForget", id);
      await refresh();
    },
  };
}
