// What the agent may do with other chats, without showing them.
import type { App } from "../../app/app.ts";
import type { Action } from "../../app/feature.ts";
import { titleOf } from "../../chats/chats.ts";
import type { Chat, Message } from "../../clients/engine-types.ts";

const MOST_FOUND = 20;
const MESSAGES_READ = 30;

const textArgument = (value: unknown) => (typeof value === "string" ? value.trim() : "");

const allChats = ({ chats }: App) =>
  Object.entries(chats.byProject.get()).flatMap(([projectId, list]) =>
    list.map((chat) => ({
      sessionId: chat.id,
      title: titleOf(chat),
      projectId,
      updatedAt: chat.time?.updated ?? 0,
    })),
  );

export const CHAT_ACTIONS: Action[] = [
  {
    id: "session.search",
    title: "Find chats by the words of their titles: {query}",
    kind: "query",
    run(app, { query }) {
      const words = textArgument(query).toLowerCase().split(/\s+/);
      return allChats(app)
        .filter(({ title }) => words.every((word) => title.toLowerCase().includes(word)))
        .sort((one, other) => other.updatedAt - one.updatedAt)
        .slice(0, MOST_FOUND);
    },
  },
  {
    id: "session.read",
    title: "Read a chat's latest messages: {sessionId}",
    kind: "query",
    async run(app, { sessionId }) {
      const chat = allChats(app).find((one) => one.sessionId === sessionId);
      if (!chat) throw new Error('"sessionId" must be one that session.search gives.');
      const route = `GET /sessions/${chat.sessionId}/messages?limit=${MESSAGES_READ}` as const;
      const { items } = await app.server.askIn<{ items: Message[] }>(chat.projectId, route);
      const messages = items.map(({ info, parts }) => ({
        role: info.role,
        text: parts.flatMap((part) => (part.type === "text" ? part.text : [])).join("\n"),
      }));
      return { ...chat, messages, mayHaveOlder: items.length === MESSAGES_READ };
    },
  },
  {
    id: "session.create",
    title: "Create a chat, and start it if a prompt is given: {title?, prompt?, projectId?}",
    async run({ server, projects, place }, args) {
      const projectId =
        textArgument(args["projectId"]) ||
        place.get().projectId ||
        (await projects.ensureChatFolder());
      const prompt = textArgument(args["prompt"]) || undefined;
      const title = textArgument(args["title"]) || prompt?.slice(0, 60) || "New chat";
      type Created = { item: Chat; started: boolean };
      const { item, started } = await server.askIn<Created>(projectId, "POST /sessions", {
        title,
        prompt,
      });
      return { sessionId: item.id, title, projectId, started };
    },
  },
];
