// The projects' lists of chats, read a page at a time: a year of work leaves thousands of chats.
import { createStore } from "../app/store.ts";
import type { Chat, EngineEvent } from "../clients/engine-types.ts";
import type { Server } from "../clients/server.ts";
import { inTurns } from "./in-turns.ts";
import type { Project, Projects } from "./projects.ts";

const PAGE = 200;

type Needs = { server: Server; projects: Projects };
/** `runsAtEnd` is how many of the last chats were made by scheduled runs, and only fill up the page. */
type Listed = { items: Chat[]; runsAtEnd?: number };
type Page = { chats: Chat[]; next: number | undefined };
export type FoundChat = Chat & { project: Project };

/** The engine gives a chat its title after the first message. */
export const titleOf = (chat: Chat | undefined) =>
  !chat?.title || chat.title.startsWith("New session") ? "New chat" : chat.title;

const changedAt = ({ time }: Chat) => time?.updated ?? 0;
export const newestFirst = (one: Chat, other: Chat) => changedAt(other) - changedAt(one);

const wordsOf = (text: string) => text.toLowerCase().split(/\s+/).filter(Boolean);
export const hasWords = (text: string, words: string) =>
  wordsOf(words).every((word) => text.toLowerCase().includes(word));

export function createChatLists({ server, projects }: Needs) {
  /** The chats read so far, the newest first. */
  const byProject = createStore<Record<string, Chat[]>>({});
  /** Where the chats begin that weren't read yet; undefined when there are none. */
  const olderFrom = createStore<Record<string, number | undefined>>({});

  async function readPage(projectId: string, start: number, search = ""): Promise<Page> {
    const query = new URLSearchParams({ roots: "true", withoutRuns: "true", search });
    const route = `GET /sessions?${query}&start=${start}&limit=${PAGE}` as const;
    const { items, runsAtEnd = 0 } = await server.askIn<Listed>(projectId, route);
    const next = items.length < PAGE ? undefined : start + PAGE;
    return { chats: items.slice(0, items.length - runsAtEnd), next };
  }

  async function readNewest(projectId: string) {
    const { chats, next } = await readPage(projectId, 0);
    const known = byProject.get()[projectId];
    const from = next && (known ? olderFrom.get()[projectId] : next);
    olderFrom.update((all) => ({ ...all, [projectId]: from }));
    const list = next ? withOlder(chats, known ?? []) : chats;
    byProject.update((all) => ({ ...all, [projectId]: list }));
  }

  /** Reads on until the list has grown or is whole. */
  async function readOlder(projectId: string) {
    const listed = () => byProject.get()[projectId] ?? [];
    const { length } = listed();
    for (let start = olderFrom.get()[projectId]; start !== undefined; ) {
      const { chats, next } = await readPage(projectId, start);
      const known = new Set(listed().map(({ id }) => id));
      const list = [...listed(), ...chats.filter(({ id }) => !known.has(id))];
      byProject.update((all) => ({ ...all, [projectId]: list }));
      olderFrom.update((all) => ({ ...all, [projectId]: next }));
      start = list.length > length ? undefined : next;
    }
  }

  /**
   * The newest chats that have each of the words in their title or their project's name. `onFound` is
   * called with those found so far whenever a project had some.
   */
  async function search(
    words: string,
    most: number,
    { signal, onFound }: { signal?: AbortSignal; onFound?(found: FoundChat[]): void } = {},
  ): Promise<FoundChat[]> {
    const found: FoundChat[] = [];
    const newest = () => found.toSorted(newestFirst).slice(0, most);

    async function searchIn(project: Project) {
      // The engine looks for one text. The longest word leaves the fewest chats to look through.
      const [longest] = wordsOf(words)
        .filter((word) => !hasWords(project.name, word))
        .sort((one, other) => other.length - one.length);
      let start: number | undefined = 0;
      for (let left = most; start !== undefined && left > 0 && !signal?.aborted; ) {
        const page = await readPage(project.id, start, longest);
        const matching = page.chats.filter((chat) =>
          hasWords(`${titleOf(chat)} ${project.name}`, words),
        );
        found.push(...matching.map((chat) => ({ ...chat, project })));
        if (matching.length > 0) onFound?.(newest());
        left -= matching.length;
        start = page.next;
      }
    }

    await inTurns(projects.reachable(), searchIn).catch((error) => {
      // A project that fails doesn't hide what the others have.
      if (found.length === 0) throw error;
    });
    return newest();
  }

  async function applyEvent({ type, properties }: EngineEvent) {
    const isNews = type === "session.created" || type === "session.updated";
    if (!isNews && type !== "session.deleted" && type !== "session.idle") return;
    const chatId = isNews ? properties.info.id : properties.sessionID;
    const changed = projects.reachable().filter(({ id, path }) => {
      const held = byProject.get()[id]?.find((chat) => chat.id === chatId);
      const hasLeft = isNews
        ? held?.directory !== properties.info.directory
        : type !== "session.idle";
      if (held && hasLeft) drop(id, chatId);
      return held || (isNews && properties.info.directory === path);
    });
    await Promise.all(changed.map(({ id }) => readNewest(id)));
  }

  function drop(projectId: string, chatId: string) {
    const list = (byProject.get()[projectId] ?? []).filter(({ id }) => id !== chatId);
    byProject.update((all) => ({ ...all, [projectId]: list }));
    // The chats behind it have come forward.
    olderFrom.update((all) => ({ ...all, [projectId]: all[projectId] && all[projectId] - 1 }));
  }

  return { byProject, olderFrom, readNewest, readOlder, search, applyEvent };
}

/** The newest chats as they were just read, and behind them the older ones that are known. */
function withOlder(newest: Chat[], known: Chat[]): Chat[] {
  const ids = new Set(newest.map(({ id }) => id));
  const oldest = newest.at(-1);
  const isOlder = (chat: Chat) => !oldest || changedAt(chat) <= changedAt(oldest);
  return [...newest, ...known.filter((chat) => !ids.has(chat.id) && isOlder(chat))];
}
