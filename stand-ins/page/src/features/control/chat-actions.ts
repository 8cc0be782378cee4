// What the agent may do with other chats, without showing them.
import type { App } from "../../app/app.ts";
import type { Action } from "../../app/feature.ts";
import { type FoundChat, titleOf } from "../../chats/chat-lists.ts";
import type { Chat, Message } from "../../clients/engine-types.ts";

/**
 * This is passed to the chat search as the largest number of chats it should give.
 */
const MOST_FOUND = 20;
/**
 * The same number limits the request and decides `mayHaveOlder`, so the two must change together.
 */
const MESSAGES_READ = 30;

/**
 * Arguments arrive as unknown values. Anything but a string becomes "", and `session.create` takes
 * "" as an argument that wasn't given.
 */
const textArgument = (value: unknown) => (typeof value === "string" ? value.trim() : "");

/**
 * A chat without a time gets 0 for `updatedAt`.
 */
const describe = ({ id, time, project, ...chat }: FoundChat) => ({
  sessionId: id,
  title: titleOf({ id, ...chat }),
  projectId: project.id,
  updatedAt: time?.updated ?? 0,
});

/**
 * The chat's directory must equal the path of a reachable project. Any other chat is refused, even
 * though it could be read, and the project found here is the one `session.read` then asks for the
 * messages.
 */
async function findChat({ chats, projects }: App, chatId: string) {
  const chat = await chats.read(chatId);
  const project = projects.reachable().find(({ path }) => path === chat.directory);
  if (project) return describe({ ...chat, project });
  throw new Error('"sessionId" must be one that session.search gives.');
}

export const CHAT_ACTIONS: Action[] = [
  {
    id: "session.search",
    title: "Find chats by the words of their titles and projects: {query}",
    kind: "query",
    run: async ({ chats }, { query }) =>
      (await chats.search(textArgument(query), MOST_FOUND)).map(describe),
  },
  {
    id: "session.read",
    title: "Read a chat's latest messages: {sessionId}",
    kind: "query",
    async run(app, { sessionId }) {
      const chat = await findChat(app, textArgument(sessionId));
      const route = `GET /sessions/${chat.sessionId}/messages?limit=${MESSAGES_READ}` as const;
      const { items } = await app.server.askIn<{ items: Message[] }>(chat.projectId, route);
      const messages = items.map(({ info, parts }) => ({
        role: info.role,
        text: parts.flatMap((part) => (part.type === "text" ? part.text : [])).join("\n"),
      }));
      // A full page only hints at more: a chat of exactly 30 messages also gives true, one of 29
      // gives false.
      return { ...chat, messages, mayHaveOlder: items.length === MESSAGES_READ };
    },
  },
  {
    id: "session.create",
    title: "Create a chat, and start it if a prompt is given: {title?, prompt?, projectId?}",
    async run({ server, projects, place }, args) {
      // The first of these that isn't empty wins, so the chat folder is ensured only when neither
      // the caller nor the current place names a project.
      const projectId =
        textArgument(args["projectId"]) ||
        place.get().projectId ||
        (await projects.ensureChatFolder());
      const prompt = textArgument(args["prompt"]) || undefined;
      // Without a title, a prompt of 200 characters lends its first 60. A blank prompt has become
      // undefined above, which leads to "New chat".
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
