import type { App } from "../../app/app.ts";
import type { ComposerProps } from "../../app/feature.ts";
import type { Place } from "../../app/routes.ts";

/** However often the returned function is called, a new chat is created once. */
export function createEnsureChat(app: App, place: Place): ComposerProps["ensureChat"] {
  let created: ReturnType<typeof create> | undefined;

  async function create() {
    const projectId = place.projectId ?? (await app.projects.ensureChatFolder());
    if (place.chatId) return { projectId, chatId: place.chatId };
    const chat = { projectId, chatId: (await app.chats.create(projectId)).id };
    app.drafts.move(place, chat);
    const isStillShown = app.place.get() === place && app.route.get().screen === "session";
    if (isStillShown) app.openChat(chat, { replace: true });
    return chat;
  }

  return () =>
    (created ??= create().catch((error) => {
      created = undefined;
      throw error;
    }));
}

/** Empties the draft at once, and gives it back when the message couldn't be sent. */
export async function sendDraft(app: App, { draft, ensureChat }: ComposerProps) {
  const text = draft.text.get().trim();
  const items = draft.items.get();
  draft.text.set("");
  draft.items.set([]);
  try {
    const { projectId, chatId } = await ensureChat();
    const attached = items.flatMap(({ state, parts }) => (state === "ready" ? parts : []));
    await app.engineReloads.settled();
    await app.server.askEngine(projectId, `POST /session/${chatId}/prompt_async`, {
      ...draft.options.get(),
      parts: [{ type: "text", text }, ...attached],
    });
    // An old chat, or a run's, is now among the project's newest.
    if (!app.chats.find(chatId)) app.chats.readNewest(projectId).catch(app.notices.fail);
  } catch (error) {
    draft.text.update((since) => (since ? `${text}\n${since}` : text));
    draft.items.update((since) => [...items, ...since]);
    throw error;
  }
}
