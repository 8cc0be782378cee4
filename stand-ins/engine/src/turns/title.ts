import type { Events } from "../events.ts";
import type { PluginHost } from "../plugins/host.ts";
import type { SessionStore } from "../store/sessions.ts";
import type { Message, Session } from "../store/types.ts";
import type { ModelCalls, ModelRequest } from "./model-call.ts";
import { toRequestMessages } from "./request-messages.ts";
import { TITLE_PROMPT } from "./system-texts.ts";

const MAX_LENGTH = 80;
const UNTITLED = "New session";

/** A session keeps this until its first message gives it a better one. */
export const usualTitle = () => `${UNTITLED} - ${new Date().toISOString()}`;
const isUntitled = (title: string) => title.startsWith(UNTITLED);

type Needs = {
  sessions: SessionStore;
  events: Events;
  models: ModelCalls;
  /** Fires when the engine stops: a title may outlast the turn that asked for it. */
  ending: AbortSignal;
};
type Model = Pick<ModelRequest, "provider" | "model" | "signal">;
export type Titles = ReturnType<typeof createTitles>;

export function createTitles({ sessions, events, models, ending }: Needs) {
  /** Asks the session's own model; when that fails, the member's first words must do. */
  async function name(session: Session, history: Message[], plugins: PluginHost, call: Model) {
    // Read before the first wait: what plugins put in the place of files goes for this call too.
    const asked = toRequestMessages(history, false);
    const { provider, model } = call;
    const signal = AbortSignal.any([call.signal, ending]);
    const names = { sessionID: session.id, providerID: provider.id, modelID: model.id };
    const told = { ...names, agent: "title" };
    const { headers } = await plugins.trigger("model.headers", told, { headers: {} });
    const messages = [{ role: "system" as const, content: TITLE_PROMPT }, ...asked];
    const request = { provider, model, signal, headers, messages, maxTokens: 1_000 };
    const answer = await models.text(request).catch(() => "");
    const title = firstLine(answer) || firstLine(textOf(asked[0]?.content));
    if (signal.aborted || !title || !sessions.find(session.id)) return;
    const info = sessions.update(session.id, (now) => (isUntitled(now.title) ? { title } : {}));
    events.publish(info.directory, "session.updated", { sessionID: info.id, info });
  }

  return {
    /** Names a session in the background, unless it has a name. */
    nameIfNeeded(session: Session, history: Message[], plugins: PluginHost, call: Model) {
      if (session.parentID || !isUntitled(session.title)) return;
      name(session, history, plugins, call).catch((error) => {
        console.error(`The session ${session.id} got no title:`, error);
      });
    },
  };
}

function textOf(content: unknown): string {
  if (!Array.isArray(content)) return typeof content === "string" ? content : "";
  return content.map((item) => item.text ?? "").join("\n");
}

function firstLine(text: string) {
  const lines = text.replace(/<think>.*?<\/think>/gs, "").split("\n");
  const line = lines.map((one) => one.trim()).find(Boolean) ?? "";
  return line.length > MAX_LENGTH ? `${line.slice(0, MAX_LENGTH - 1)}…` : line;
}
