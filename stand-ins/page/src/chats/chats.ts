// The chats of every project: their lists, which of them are at work, and what waits for the member.
import { createStore } from "../app/store.ts";
import type { EngineEvents } from "../clients/engine-events.ts";
import type {
  Chat,
  ChatStatus,
  EngineEvent,
  PermissionRequest,
  QuestionRequest,
} from "../clients/engine-types.ts";
import type { Server } from "../clients/server.ts";
import { inTurns } from "./in-turns.ts";
import type { Projects } from "./projects.ts";

const MOST_LISTED = 200;

type Request = PermissionRequest | QuestionRequest;
/** `chatId` is the chat that shows it: for a subagent's request, the chat at the top. */
export type Waiting = { request: Request; chatId: string };

type Needs = {
  server: Server;
  events: EngineEvents;
  projects: Projects;
  onFailure(error: unknown): void;
};
export type Chats = ReturnType<typeof createChats>;

/** The engine gives a chat its title after the first message. */
export const titleOf = (chat: Chat | undefined) =>
  !chat?.title || chat.title.startsWith("New session") ? "New chat" : chat.title;

export function createChats({ server, events, projects, onFailure }: Needs) {
  const byProject = createStore<Record<string, Chat[]>>({});
  const statuses = createStore<Record<string, ChatStatus>>({});
  const waiting = createStore<Waiting[]>([]);
  /** False until `statuses` holds what happened before the event stream was there. */
  const isCurrent = createStore(false);
  /** One list for each reading under way, of the events that came meanwhile. */
  const missed = new Set<EngineEvent[]>();

  const find = (chatId: string | undefined) =>
    Object.values(byProject.get())
      .flat()
      .find(({ id }) => id === chatId);

  async function readList(projectId: string) {
    const route = `GET /sessions?roots=true&withoutRuns=true&limit=${MOST_LISTED}` as const;
    const { items } = await server.askIn<{ items: Chat[] }>(projectId, route);
    byProject.update((all) => ({ ...all, [projectId]: items }));
  }

  async function readActivity(projectId: string) {
    const [status, permissions, questions] = await Promise.all([
      server.askEngine<Record<string, ChatStatus>>(projectId, "GET /session/status"),
      server.askEngine<Request[]>(projectId, "GET /permission"),
      server.askEngine<Request[]>(projectId, "GET /question"),
      readList(projectId),
    ]);
    return { status, requests: [...permissions, ...questions] };
  }

  /** Reads everything anew. Events that come meanwhile may be newer, so they are applied again. */
  async function refresh() {
    const meanwhile: EngineEvent[] = [];
    missed.add(meanwhile);
    isCurrent.set(false);
    const read: Awaited<ReturnType<typeof readActivity>>[] = [];
    try {
      await inTurns(projects.reachable(), async ({ id }) => void read.push(await readActivity(id)));
    } finally {
      missed.delete(meanwhile);
      statuses.set(Object.assign({}, ...read.map(({ status }) => status)));
      waiting.set([]);
      for (const request of read.flatMap(({ requests }) => requests)) addWaiting(request);
      for (const event of meanwhile) noteActivity(event);
      isCurrent.set(missed.size === 0);
    }
  }

  async function topChatOf(chatId: string): Promise<string> {
    if (find(chatId)) return chatId;
    const { parentID } = await server.ask<Chat>(`GET /opencode/session/${chatId}`);
    return parentID ? topChatOf(parentID) : chatId;
  }

  const dropWaiting = (id: string) =>
    waiting.update((all) => all.filter(({ request }) => request.id !== id));

  function addWaiting(request: Request) {
    if (waiting.get().some((one) => one.request.id === request.id)) return;
    waiting.update((all) => [...all, { request, chatId: request.sessionID }]);
    topChatOf(request.sessionID).then((chatId) => {
      waiting.update((all) =>
        all.map((one) => (one.request === request ? { ...one, chatId } : one)),
      );
    }, onFailure);
  }

  function noteActivity({ type, properties }: EngineEvent) {
    if (type === "session.status") {
      statuses.update((all) => ({ ...all, [properties.sessionID]: properties.status }));
    } else if (type === "permission.asked" || type === "question.asked") {
      addWaiting(properties);
    } else if (type === "permission.replied" || type === "question.replied") {
      dropWaiting(properties.id);
    }
  }

  /** The projects whose list the event changes. */
  function listsChangedBy({ type, properties }: EngineEvent) {
    const holds = (id: string, chatId: string) =>
      byProject.get()[id]?.some((chat) => chat.id === chatId);
    return projects.reachable().filter(({ id, path }) => {
      if (type === "session.created" || type === "session.updated") {
        return properties.info.directory === path || holds(id, properties.info.id);
      }
      const isRelevant = type === "session.deleted" || type === "session.idle";
      return isRelevant && holds(id, properties.sessionID);
    });
  }

  events.subscribe((event) => {
    for (const meanwhile of missed) meanwhile.push(event);
    noteActivity(event);
    if (event.type === "server.ready") refresh().catch(onFailure);
    for (const { id } of listsChangedBy(event)) readList(id).catch(onFailure);
  });

  return {
    byProject,
    statuses,
    isCurrent,
    waiting,
    find,
    refresh,
    isAnyRunning: () => Object.values(statuses.get()).some(({ type }) => type !== "idle"),
    async create(projectId: string) {
      const chat = await server.askEngine<Chat>(projectId, "POST /session", {});
      await readList(projectId);
      return chat;
    },
    async rename(projectId: string, chatId: string, title: string) {
      await server.askEngine(projectId, `PATCH /session/${chatId}`, { title });
    },
    async remove(projectId: string, chatId: string) {
      // Only a deletion through the engine's mount reaches the scheduled runs and usage counting.
      await server.askEngine(projectId, `DELETE /session/${chatId}`);
    },
  };
}
