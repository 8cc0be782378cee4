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
import { createChatLists } from "./chat-lists.ts";
import { inTurns } from "./in-turns.ts";
import type { Projects } from "./projects.ts";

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

export function createChats({ server, events, projects, onFailure }: Needs) {
  const lists = createChatLists({ server, projects });
  const { byProject, readNewest } = lists;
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

  async function readActivity(projectId: string) {
    const [status, permissions, questions] = await Promise.all([
      server.askEngine<Record<string, ChatStatus>>(projectId, "GET /session/status"),
      server.askEngine<Request[]>(projectId, "GET /permission"),
      server.askEngine<Request[]>(projectId, "GET /question"),
      readNewest(projectId),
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

  /** Also reads a chat that is in no list. */
  const read = async (chatId: string) =>
    find(chatId) ?? server.ask<Chat>(`GET /opencode/session/${encodeURIComponent(chatId)}`);

  async function topChatOf(chatId: string): Promise<string> {
    const { parentID } = await read(chatId);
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

  events.subscribe((event) => {
    for (const meanwhile of missed) meanwhile.push(event);
    noteActivity(event);
    if (event.type === "server.ready") refresh().catch(onFailure);
    lists.applyEvent(event).catch(onFailure);
  });

  return {
    ...lists,
    statuses,
    isCurrent,
    waiting,
    find,
    read,
    refresh,
    isAnyRunning: () => Object.values(statuses.get()).some(({ type }) => type !== "idle"),
    async create(projectId: string) {
      const chat = await server.askEngine<Chat>(projectId, "POST /session", {});
      await readNewest(projectId);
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
