// Reads the newest of a chat's messages and keeps them current. Older ones come when they are asked
// for, since a chat can have thousands.
import type { EngineEvents } from "../clients/engine-events.ts";
import type { EngineEvent, Message } from "../clients/engine-types.ts";
import type { Server } from "../clients/server.ts";
import { applyEvent, put, type Transcript } from "./transcript.ts";

/** How many messages are read at first, and drawn at a time. */
const PORTION = 50;

export type Reading = {
  transcript?: Transcript | undefined;
  failure?: unknown;
  /** More has happened in the chat than is shown. */
  isBehind?: boolean;
};
type Needs = { server: Server; events: EngineEvents; onChange(reading: Reading): void };
type Place = { projectId: string; chatId: string };

export function followTranscript(
  { server, events, onChange }: Needs,
  { projectId, chatId }: Place,
) {
  const chat = encodeURIComponent(chatId);
  const waiting: EngineEvent[] = [];
  let isBusy = false;
  let transcript: Transcript | undefined;
  /** Older messages that were read but aren't shown yet. */
  let older: Message[] = [];
  /** Whether the chat begins with what was read. */
  let isWhole = false;

  function show(next: Transcript) {
    transcript = next;
    onChange({ transcript, isBehind: waiting.length > 0 });
  }

  async function readNewest(limit = PORTION): Promise<void> {
    const route = `GET /sessions/${chat}/messages?limit=${limit}` as const;
    const { items } = await server.askIn<{ items: Message[] }>(projectId, route);
    const known = transcript?.messages ?? [];
    const joint = known.findIndex(({ info }) => info.id === items[0]?.info.id);
    if (joint >= 0) return show({ ...transcript, messages: [...known.slice(0, joint), ...items] });
    if (limit < PORTION) return readNewest();
    older = [];
    isWhole = items.length < limit;
    show({ ...transcript, messages: items, hasOlder: !isWhole });
  }

  /** Reads what the event tells of but doesn't hold. */
  async function readFor({ type, properties }: EngineEvent) {
    if (type === "server.ready") return readNewest();
    const messages = transcript?.messages ?? [];
    if (type === "session.idle" || type === "session.deleted") {
      const own = messages.findLastIndex(({ info }) => info.role === "user");
      return readNewest(own < 0 ? PORTION : Math.min(messages.length - own, PORTION));
    }
    if (type !== "message.updated" || properties.info.role !== "user" || !transcript) return;
    const route = `GET /session/${chat}/message/${properties.info.id}` as const;
    const message = await server.askEngine<Message>(projectId, route);
    show({ ...transcript, messages: put(messages, message, (one) => one.info.id) });
  }

  /** Takes the events in turn, so that no reply is shown before the message that it answers. */
  async function workOff() {
    if (isBusy) return;
    isBusy = true;
    for (let event = waiting.shift(); event; event = waiting.shift()) {
      try {
        await readFor(event);
        if (transcript) show(applyEvent(transcript, event));
      } catch (failure) {
        onChange({ transcript, failure, isBehind: waiting.length > 0 });
      }
    }
    isBusy = false;
  }

  async function readOlder(count: number) {
    // The engine gives only the newest messages, so each reading takes twice as many as are here.
    const route = `GET /session/${chat}/message?limit=${2 * count}` as const;
    const all = await server.askEngine<Message[]>(projectId, route);
    const first = transcript?.messages[0]?.info.id;
    const joint = all.findIndex(({ info }) => info.id === first);
    older = joint < 0 ? [] : all.slice(0, joint);
    isWhole = all.length < 2 * count;
  }

  function take(event: EngineEvent) {
    waiting.push(event);
    // The chat counts as idle from here on, while its last words may still wait.
    if (event.type === "session.status") onChange({ transcript, isBehind: true });
    void workOff();
  }
  const stop = events.subscribe((event) => {
    const { type, properties } = event;
    const isOwn = "sessionID" in properties && properties.sessionID === chatId;
    if (isOwn || type === "server.ready") take(event);
  });
  // Until the stream opens, whatever is read would have to be read again.
  if (events.isOpen()) take({ type: "server.ready", properties: {} });

  return {
    stop,
    async showOlder() {
      if (older.length === 0 && transcript) await readOlder(transcript.messages.length);
      if (!transcript) return;
      const messages = [...older.splice(-PORTION), ...transcript.messages];
      show({ ...transcript, messages, hasOlder: older.length > 0 || !isWhole });
    },
  };
}
