// The folders that the member adds to a chat without a project.
import Folder from "lucide-react/icons/folder";
import FolderPlus from "lucide-react/icons/folder-plus";
import { useApp } from "../../app/context.ts";
import type { ComposerProps, Feature } from "../../app/feature.ts";
import { useLoad } from "../../app/hooks.ts";
import { createFailure, toFailure } from "../../clients/failure.ts";
import { Button } from "../../ui/button.tsx";
import { confirm } from "../../ui/dialog.tsx";
import { ErrorText } from "../../ui/errors.tsx";
import { Chip } from "../../ui/layout.tsx";

export const addedFolders: Feature = { composerActions: [AddedFolders] };

/**
 * Keyed by the reason in the failure's details, which throwInWords looks up.
 */
const REFUSALS = new Map([
  ["not_a_chat_without_project", "Only a chat without a project can have folders added."],
  ["not_a_folder", "That isn't a folder that can be opened."],
  ["unwritable_name", "This folder's name holds characters that the agent's rules can't name."],
  ["holds_disks", "This folder holds whole disks. Choose a folder inside one of them."],
  ["plenvo_folder", "This folder holds the app's own data, or is part of it. Choose another one."],
  ["record_unreadable", "The list of added folders can't be read, so it was left as it is."],
]);

/**
 * Hidden in a real project. It stays visible when no project is found, as in a new chat that has
 * no place yet.
 */
function AddedFolders(props: ComposerProps) {
  const project = useApp().projects.find(props.place.projectId);
  return project && !project.isChatFolder ? null : <FolderList {...props} />;
}

function FolderList({ place: { projectId, chatId }, ensureChat }: ComposerProps) {
  const app = useApp();
  // A chat that doesn't exist yet has no folders, so no request is made for it.
  const { value, error, reload } = useLoad(async () => {
    if (!projectId || !chatId) return { folders: [] };
    return app.server.askIn<{ folders: string[] }>(projectId, `GET /sessions/${chatId}/folders`);
  }, chatId);

  // ensureChat runs first because the first folder may be added before there is a chat. The route
  // is built from the chat it returns, as the ids in the props may still be empty.
  async function change<Answer>(method: "POST" | "DELETE", body: object) {
    const chat = await ensureChat();
    const route = `${method} /sessions/${chat.chatId}/folders` as const;
    return app.server.askIn<Answer>(chat.projectId, route, body).catch(throwInWords);
  }

  // Goes from picking to checking, to confirming if needed, to adding. Leaving at either question
  // ends it before the POST that adds.
  async function add() {
    const path = await app.bridge.invokeDesktop("pickDirectory", {
      title: "Add a folder to this chat",
    });
    // Anything but a string means that no folder was picked.
    if (typeof path !== "string") return;
    // This POST carries check: true and is read for oneClick alone. If that is false, the member
    // must agree to the warning before the second POST.
    const { oneClick } = await change<{ oneClick: boolean }>("POST", { path, check: true });
    const text = `The agent could read and change everything in ${path}, private files included.`;
    if (
      !oneClick &&
      !(await confirm(app, { title: "Add this folder?", text, action: "Add folder" }))
    )
      return;
    // The list is reloaded after the change has been answered, so that the new chip shows.
    await change("POST", { path });
    await reload();
  }

  // A chip shows the last part of its path, with the whole path as its hint: "/home/docs" reads
  // "docs". The root "/" ends in an empty part, so it falls back to the whole path.
  return (
    <div className="line wrap">
      <Button look="quiet" icon={FolderPlus} onClick={add}>
        Add folder
      </Button>
      {value?.folders.map((path) => (
        <Chip
          key={path}
          icon={<Folder />}
          label={path.split(/[\\/]/).at(-1) || path}
          hint={path}
          onRemove={() => change("DELETE", { path }).then(reload)}
        />
      ))}
      {error !== undefined && <ErrorText error={error} />}
    </div>
  );
}

/**
 * Used as a catch handler. It returns never, so the promise in change keeps its Answer type, and
 * callers still see a rejection.
 */
function throwInWords(error: unknown): never {
  const failure = toFailure(error);
  // A reason without a sentence of its own keeps the failure's message.
  const message = REFUSALS.get(String(failure.details?.["reason"])) ?? failure.message;
  throw createFailure({ ...failure, message });
}
