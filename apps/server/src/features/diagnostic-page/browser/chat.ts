// The Session card: one engine chat of the workspace, and the engine's event stream beside it.
import { path } from "./address.ts";
import { addEntry, showEntries } from "./chat-log.ts";
import { byId, messageOf, onClick, setStatus, show } from "./elements.ts";
import { createEventReader, type EngineEvent } from "./event-stream.ts";
import { entriesOf, type Message } from "./messages.ts";
import { oneAtATime } from "./one-at-a-time.ts";
import { apiFetch, post, remove } from "./requests.ts";
import { readStored, readToken, writeStored } from "./stored.ts";
import { addCheckpoint, clearTimeline, showRun } from "./timeline.ts";

const SKILL_REQUEST = `Turn this into a skill.

Requirements:
- Skill name: my-skill
- Write to .opencode/skills/my-skill/SKILL.md
- Include usage, inputs, steps, and examples

Use the most recent conversation as source material.`;

/**
 * The functions inside share two pieces of state: the chat's id, kept in localStorage under a key
 * for each workspace so that it outlives a reload, and the one open event stream.
 */
export function createChat(workspaceId: string) {
  const engine = path`/w/${workspaceId}/opencode`;
  const storageKey = `ombrelay.toy.session.${workspaceId}`;
  // Read anew at each call, so a function that awaits can notice that the chat has changed. An
  // empty string means that there is none.
  const currentChat = () => readStored("localStorage", storageKey);
  const keepChat = (id: string) => writeStored("localStorage", storageKey, id);
  const showChat = () => show("session-label", `session: ${currentChat() || "-"}`);

  const refreshMessages = oneAtATime(async () => {
    showChat();
    const id = currentChat();
    // The engine's address is escaped already and is joined outside the path tag, which would
    // encode its slashes.
    const messages = id
      ? await apiFetch<Message[]>(`${engine}${path`/session/${id}/message`}?limit=50`)
      : [];
    // The member may have left this chat meanwhile.
    if (id === currentChat()) showEntries(entriesOf(messages));
  });
  /** For automatic refreshes. */
  const followMessages = () => refreshMessages().catch(() => {});

  async function ensureSession(): Promise<string> {
    const kept = currentChat();
    // A kept id is returned without asking the engine whether the chat still exists.
    if (kept) return kept;
    const chat = await post<{ id?: string }>(`${engine}/session`, { title: "Ombrelay Toy UI" });
    if (!chat?.id) throw new Error("session_create_failed");
    keepChat(chat.id);
    return chat.id;
  }

  /** Undefined when the engine names no default; it then chooses one itself. */
  async function resolveDefaultModel() {
    // A failure here doesn't stop the prompt, which is then sent without a model.
    try {
      const answer = await apiFetch<{ default?: object }>(`${engine}/config/providers`);
      // Just the first pair counts: a default of { a: "m1", b: "m2" } gives provider "a" and model
      // "m1".
      const [providerID, modelID] = Object.entries(answer?.default ?? {})[0] ?? [];
      return providerID && modelID ? { providerID, modelID } : undefined;
    } catch {
      return undefined;
    }
  }

  async function sendPrompt() {
    const box = byId<HTMLTextAreaElement>("prompt");
    const text = box.value.trim();
    if (!text) return;
    clearTimeline();
    addCheckpoint("prompt.submitted", text.length > 120 ? `${text.slice(0, 120)}...` : text);
    showRun("running");
    // Its status would hide what becomes of the prompt.
    connectSse({ tellsStatus: false }).catch(() => {});
    // Shown before the engine has answered. If sending fails, the text goes back into the box,
    // unless something new was typed there meanwhile.
    addEntry({ role: "user", content: text });
    box.value = "";
    try {
      const id = await ensureSession();
      showChat();
      const model = await resolveDefaultModel();
      const parts = [{ type: "text", text }];
      // The answer to this request only accepts the prompt. The reply's text reaches the log
      // through the refreshes that takeEvent starts.
      await post(engine + path`/session/${id}/prompt_async`, { parts, model });
      setStatus("Prompt accepted", "good");
      addCheckpoint("prompt.accepted");
      followMessages();
    } catch (error) {
      addCheckpoint("prompt.failed", messageOf(error, "Prompt failed"));
      showRun("idle");
      // The chat log's entry vanishes at the next refresh.
      box.value ||= text;
      throw error;
    }
  }

  async function newSession() {
    // Has to come first, since ensureSession would otherwise return the old chat.
    keepChat("");
    await ensureSession();
    await refreshMessages();
  }

  async function deleteSession() {
    const id = currentChat();
    if (!id) return setStatus("No session selected", "bad");
    if (!confirm("Delete this session? This cannot be undone.")) return;
    // The local state is cleared after this succeeds, so a failed deletion leaves the chat
    // selected.
    await remove(path`/workspace/${workspaceId}/sessions/${id}`);
    keepChat("");
    showChat();
    showEntries([]);
    clearTimeline();
    showRun("idle");
    setStatus("Session deleted", "good");
  }

  function turnIntoSkill() {
    const box = byId<HTMLTextAreaElement>("prompt");
    // Adds the request below a draft, and without leading blank lines if there is none. Nothing is
    // sent yet.
    box.value = [box.value.trim(), SKILL_REQUEST].filter(Boolean).join("\n\n");
    box.focus();
  }

  // Undefined while no stream is open. The stop button aborts whichever one is current.
  let stream: AbortController | undefined;

  /** Follows the engine's events until either side ends the stream. */
  async function connectSse({ tellsStatus = true } = {}) {
    // Lets each prompt call this freely. The field is set before the first await, so two calls in
    // a row can't open two streams.
    if (stream) return;
    const tell = (...status: Parameters<typeof setStatus>) => tellsStatus && setStatus(...status);
    stream = new AbortController();
    const { signal } = stream;
    tell("Connecting SSE...", "neutral");
    addCheckpoint("sse.connecting");
    try {
      // The browser's EventSource can't send this header, so the stream is read with fetch.
      const headers = { Authorization: `Bearer ${readToken()}` };
      const response = await fetch(`${engine}/event`, { headers, signal });
      if (!response.ok || !response.body) throw new Error(`sse_failed: ${response.status}`);
      tell("SSE connected", "good");
      addCheckpoint("sse.connected");
      await readAll(response.body, takeEvent);
    } catch (error) {
      // A stop by the member is a normal end and goes on to the lines below; other errors go to
      // the caller.
      if (!signal.aborted) throw error;
    } finally {
      // Needed after a failure too, or no later call could connect.
      stream = undefined;
    }
    // "Stop SSE" also ends the stream that a prompt opened.
    if (tellsStatus || signal.aborted) setStatus("SSE disconnected", "neutral");
    addCheckpoint("sse.disconnected");
    // With the stream gone, no event would report the end of a run.
    showRun("idle");
  }

  function takeEvent({ type, summary }: EngineEvent) {
    addCheckpoint(type, summary);
    // "session.idle" ends a run, while "message.part.updated" doesn't and only refreshes the
    // messages.
    const hasEnded = /\.(completed|finished|stopped|idle)$/.test(type);
    if (hasEnded) showRun("idle");
    // A run's error arrives without a part event.
    if (hasEnded || type === "message.part.updated") followMessages();
  }

  return {
    async start() {
      showRun("idle");
      clearTimeline();
      await followMessages();
    },
    listen() {
      onClick("new-session", newSession, "Failed to create session");
      onClick("refresh-messages", refreshMessages, "refresh failed");
      onClick("delete-session", deleteSession, "delete failed");
      onClick("send-prompt", sendPrompt, "Prompt failed");
      onClick("turn-into-skill", turnIntoSkill);
      onClick("connect-sse", () => connectSse(), "SSE failed");
      onClick("stop-sse", () => stream?.abort());
    },
  };
}

/** Passes on each event. A broken connection is treated as the end of the stream. */
async function readAll(body: ReadableStream<Uint8Array>, take: (event: EngineEvent) => void) {
  const reader = body.getReader();
  // One decoder serves the whole stream, so a character whose bytes are split between two chunks,
  // such as the two of "å", is still read whole.
  const decoder = new TextDecoder();
  const readEvents = createEventReader();
  for (;;) {
    // An abort rejects a pending read as well, so it ends here without an error, and connectSse
    // learns of it from the signal.
    const { value, done } = await reader.read().catch(() => ({ value: undefined, done: true }));
    if (done) return;
    readEvents(decoder.decode(value, { stream: true })).forEach(take);
  }
}
