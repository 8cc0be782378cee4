/** Replaces a conversation that outgrows the model's window by a summary of it. */
import type { PluginHost } from "../plugins/host.ts";
import { newId } from "../store/ids.ts";
import type { MessageStore } from "../store/messages.ts";
import type { AssistantInfo, Message, Session, UserInfo } from "../store/types.ts";
import { beginAnswer, type PartKeeper, takeAnswer } from "./answer-parts.ts";
import { describeFailure } from "./failures.ts";
import { MAX_OUTPUT_TOKENS, type ModelCalls, type ModelRequest } from "./model-call.ts";
import { toRequestMessages } from "./request-messages.ts";
import { SUMMARY_PROMPT } from "./system-texts.ts";

const GO_ON =
  "<system-reminder>The conversation was summarised to make room. This message is automatic. Go on with what is left to do.</system-reminder>";

type Needs = { messages: MessageStore; models: ModelCalls; partsOf(directory: string): PartKeeper };
type Model = Pick<ModelRequest, "provider" | "model" | "signal" | "onStatus">;
export type Compaction = ReturnType<typeof createCompaction>;

/** What the model still reads: the latest summary and everything after it. */
export function sinceSummary(history: Message[]) {
  const summary = history.findLastIndex(
    ({ info }) => info.role === "assistant" && info.summary && !info.error,
  );
  return history.slice(Math.max(summary, 0));
}

/** Whether the next answer may not fit behind what the last one took. */
export function isFull(history: Message[]) {
  const last = history.findLast(({ info }) => info.role === "assistant")?.info as
    | AssistantInfo
    | undefined;
  if (!last?.tokens?.window || last.summary) return false;
  const { input, output, window } = last.tokens;
  return input + output > window - Math.min(MAX_OUTPUT_TOKENS, window / 4);
}

export function createCompaction({ messages, models, partsOf }: Needs) {
  async function summarise(
    session: Session,
    history: Message[],
    user: UserInfo,
    plugins: PluginHost,
    call: Model,
  ) {
    const info = { ...beginAnswer(user), agent: "compaction", summary: true };
    messages.saveInfo(info);
    const told = { sessionID: session.id, agent: info.agent, ...user.model };
    try {
      await plugins.trigger("message.items", told, { messages: history });
      const { headers } = await plugins.trigger("model.headers", told, { headers: {} });
      const request = [
        { role: "system" as const, content: SUMMARY_PROMPT },
        ...toRequestMessages(history, false),
        { role: "user" as const, content: "Write the summary now." },
      ];
      const pieces = models.stream({ ...call, headers, messages: request });
      const answer = await takeAnswer(info, pieces, partsOf(session.directory));
      info.finish = answer.finish;
    } catch (error) {
      info.error = describeFailure(error, call.signal);
      throw error;
    } finally {
      info.time.completed = Date.now();
      messages.saveInfo(info);
    }
  }

  return {
    summarise,
    /** Summarises in the middle of a turn, and has the model go on with it. */
    async makeRoom(...step: Parameters<typeof summarise>) {
      await summarise(...step);
      const [session, history, user] = step;
      const { info } = history.at(-1)!;
      const id = newId("msg");
      const place = { messageID: id, sessionID: session.id };
      // An unanswered message is sent again in full; the member sees it once.
      const unanswered = info.role === "user" ? messages.get(session.id, info.id).parts : [];
      const text = { type: "text" as const, text: GO_ON, synthetic: true };
      messages.add({
        info: { ...user, id, time: { created: Date.now() } },
        parts: [text, ...unanswered].map((part) => ({
          ...part,
          ...place,
          id: newId("prt"),
          ...(part.type === "text" && { synthetic: true }),
        })),
      });
    },
  };
}
