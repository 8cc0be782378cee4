// The control surface, through which the shell lets another program read and drive the page.
import type { ControlSurface } from "@ombrelay/types/desktop/ui-control";
import type { App } from "../../app/app.ts";
import type { Feature } from "../../app/feature.ts";
import { titleOf } from "../../chats/chat-lists.ts";
import { toFailure } from "../../clients/failure.ts";
import { CHAT_ACTIONS } from "./chat-actions.ts";

export const control: Feature = {
  actions: CHAT_ACTIONS,
  start: (app) => Object.assign(window, { __ombrelayControl: createControlSurface(app) }),
};

function createControlSurface(app: App): ControlSurface {
  // An action that declares no kind is listed as a command, and so `query` refuses it.
  const listActions = () =>
    app.slot("actions").map(({ id, title, kind = "command" }) => ({ id, title, kind }));

  // A failure comes back as `ok: false` with its message instead of a rejected promise. Spreading
  // `args` turns undefined or null into an empty object, so actions can destructure it, and an
  // action that returns nothing gives null.
  async function execute(actionId: string, args: unknown) {
    try {
      const result = await app.run(actionId, { ...(args as object) });
      return { ok: true, result: result ?? null };
    } catch (error) {
      return { ok: false, error: toFailure(error).message };
    }
  }

  return {
    listActions,
    execute,
    snapshot: () => snapshotOf(app),
    context: async () => ({ ...(await snapshotOf(app)), affordances: listActions() }),
    command: ({ id, args }) => execute(id, args),
    query({ id, args }) {
      // Only a listed action of another kind is refused here. An id that isn't listed goes on to
      // `execute`, where `app.run` deals with it.
      const changes = listActions().some((action) => action.id === id && action.kind !== "query");
      return changes
        ? { ok: false, error: `"${id}" is a command, not a query.` }
        : execute(id, args);
    },
  };
}

/**
 * A chat that can't be read doesn't spoil the snapshot: its id is still given, with whatever title
 * `titleOf` makes of undefined.
 */
async function snapshotOf({ route, startup, projects, chats, panel, sidebarOpen }: App) {
  const { screen, projectId, chatId } = route.get();
  // A state that is not a string is reported below as "failed".
  const state = startup.state.get();
  const chat = chatId ? await chats.read(chatId).catch(() => undefined) : undefined;
  return {
    route: location.hash.slice(1),
    screen,
    startup: typeof state === "string" ? state : "failed",
    project: projects.find(projectId) ?? null,
    chat: chatId ? { id: chatId, title: titleOf(chat) } : null,
    projects: projects.list.get(),
    sidebarOpen: sidebarOpen.get(),
    panelOpen: panel.state.get().isOpen,
  };
}
