// What the member can do with a project and with a chat.
import AppWindow from "lucide-react/icons/app-window";
import FolderMinus from "lucide-react/icons/folder-minus";
import FolderOpen from "lucide-react/icons/folder-open";
import Folders from "lucide-react/icons/folders";
import Pencil from "lucide-react/icons/pencil";
import Trash2 from "lucide-react/icons/trash";
import type { App } from "../../app/app.ts";
import { chatPath } from "../../app/routes.ts";
import { titleOf } from "../../chats/chat-lists.ts";
import type { Project } from "../../chats/projects.ts";
import type { Chat } from "../../clients/engine-types.ts";
import { askForText, confirm } from "../../ui/dialog.tsx";
import type { MenuItem } from "../../ui/menu.tsx";
import { showOtherFolders } from "./other-folders.tsx";

/**
 * Starts from the present name. Both callers rename only on a non-empty answer, so an empty one
 * changes nothing.
 */
const askForName = (app: App, title: string, value: string) =>
  askForText(app, { title, value, label: "Name", action: "Rename" });

/**
 * The items hold the id, name and path that the project had when the menu was built, so a renamed
 * project needs a new call to show its new name in the questions.
 */
export const projectMenu = (app: App, { id, name, path }: Project): MenuItem[] => [
  {
    title: "Rename",
    icon: Pencil,
    async run() {
      const next = await askForName(app, "Rename the project", name);
      if (next) await app.projects.rename(id, next);
    },
  },
  { title: "Other folders", icon: Folders, run: () => showOtherFolders(app, id) },
  {
    title: "Show its folder",
    icon: FolderOpen,
    async run() {
      // The desktop reports a failure as a returned text and not as a rejection. Without the throw
      // below, that text would be dropped and the click would seem to do nothing.
      const whyNot = await app.bridge.invokeDesktop("__revealItemInDir", path);
      if (whyNot) throw new Error(whyNot);
    },
  },
  {
    title: "Remove from the list",
    icon: FolderMinus,
    async run() {
      const text =
        "Its files, chats and attachments are kept, and the pages published from it stay online. Open its folder again to bring it back.";
      if (!(await confirm(app, { title: `Remove ${name}?`, text, action: "Remove" }))) return;
      await app.projects.forget(id);
      // Only a window that is in the removed project moves away. The usual project is asked for
      // after the removal, so the answer reflects the shortened list, and with none left the chat
      // opens without a project.
      if (app.place.get().projectId === id) app.openChat({ projectId: app.projects.usual()?.id });
    },
  },
];

/**
 * Built for one chat in one project. Both ids are needed, because the calls to rename and remove a
 * chat take the project's id first.
 */
export const chatMenu = (app: App, projectId: string, chat: Chat): MenuItem[] => [
  {
    title: "Rename",
    icon: Pencil,
    async run() {
      const next = await askForName(app, "Rename the chat", titleOf(chat));
      if (next) await app.chats.rename(projectId, chat.id, next);
    },
  },
  {
    title: "Open in a new window",
    icon: AppWindow,
    // The chat's route goes to the new window as a URL fragment, hence the "#" before the path.
    run: () =>
      app.bridge.invokeDesktop("__openAppWindow", `#${chatPath({ projectId, chatId: chat.id })}`),
  },
  {
    title: "Delete",
    icon: Trash2,
    async run() {
      const text = `"${titleOf(chat)}" is deleted for good. The files it changed stay as they are, and what you attached to it stays until you remove it under Attachments.`;
      if (
        !(await confirm(app, { title: "Delete the chat?", text, action: "Delete", danger: true }))
      )
        return;
      // Leaves the chat before it is deleted, so that the window doesn't go on showing a chat that
      // is being removed. Deleting some other chat leaves the view as it is.
      if (app.place.get().chatId === chat.id) app.openChat({ projectId });
      await app.chats.remove(projectId, chat.id);
      // Comes last, so the chat's browser tabs stay open if the deletion fails.
      await app.bridge.browser.closeChatTabs(chat.id);
    },
  },
];
