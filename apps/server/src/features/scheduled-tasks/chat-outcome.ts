// Follows a run's chat until it is clear how it ended. A run never waits for a person: the first
// request that its task's rules leave open is refused and ends it, unless the member has written in
// the chat and so is there to answer.
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { nonBlank } from "@ombrelay/foundation/values/texts";
import { findChatUpwards } from "../../core/engine-client/chat-ancestors.ts";
import {
  type ChatEvent,
  isAbortedError,
  readChatEvent,
} from "../../core/engine-client/chat-events.ts";
import { chatMessages, isHiddenWith } from "../../core/engine-client/chat-messages.ts";
import type { EngineClient } from "../../core/engine-client/client.ts";
import { CONTINUATION_MARK, nextContinuation } from "../../core/engine-client/cut-replies.ts";
import { nextGoalRound, ROUND_MARK } from "../../core/engine-client/goal-rounds.ts";
import type { PermissionAnswers } from "../../engine/proxy/permission-answers.ts";
import { CONNECTION_BROKE, type EventWatch } from "./event-watch.ts";
import { logFailure } from "./needs.ts";
import { ENGINE_STOPPED, failed, failureMessage, type RunOutcome, STOPPED } from "./outcome.ts";
import { neededOf } from "./run-rules.ts";

type Options = {
  observe?(event: unknown): void;
  /** Whether the task's rules have answered the request. */
  isAnswered: PermissionAnswers["answerIfDecided"];
  /** Whether the member has written in the chat since the run began. */
  isContinued(): boolean;
  /** Without our plugins, nothing keeps an idle chat going. */
  hasPlugins: boolean;
};

export async function chatOutcome(
  watch: EventWatch,
  chat: string,
  options: Options,
): Promise<RunOutcome> {
  for await (const received of watch.events) {
    if (received === CONNECTION_BROKE) {
      const outcome = await afterBreak(watch.client(), chat, options);
      if (outcome) return outcome;
      continue;
    }
    options.observe?.(received);
    const event = readChatEvent(received);
    const outcome = event && (await judge(watch.client(), chat, event, options));
    if (outcome) return outcome;
  }
  return ENGINE_STOPPED;
}

async function judge(
  client: EngineClient,
  chat: string,
  event: ChatEvent,
  options: Options,
): Promise<RunOutcome | undefined> {
  const { isAnswered, isContinued } = options;
  if (event.kind === "idle" || event.kind === "error" || event.kind === "deleted") {
    if (event.sessionID !== chat) return undefined;
    // Nothing more is heard of it, and the task must not wait for the time limit.
    if (event.kind === "deleted") return STOPPED;
    if (event.kind === "error") return afterError(event.error);
    return afterIdle(client, chat, options);
  }

  // A sub-agent's request is the run's own. Those of the member's chats are left to the member.
  const isOwn = await findChatUpwards(client, event.sessionID, (one) => one === chat).catch(
    (error) => logFailure("tell which chat a request is from", error),
  );
  if (!isOwn) return undefined;
  if (event.kind === "permission" && (await isAnswered(client, event))) return undefined;
  if (isContinued()) return undefined;
  if (event.kind === "question") await client.question.reject({ id: event.id });
  else await client.permission.reply({ id: event.id, reply: "reject" });
  await client.session.abort({ sessionID: chat });
  return event.kind === "question"
    ? failed("asked", event.questions.join(" "))
    : { status: "needs_permission", needed: neededOf(event) };
}

const afterError = (error: unknown): RunOutcome =>
  isAbortedError(error) ? STOPPED : failed("model_error", failureMessage(error));

/**
 * Undefined while the engine's plugin keeps the chat going, with a round of its goal or by asking
 * for the rest of a cut reply. The plugin hears of the same idle moment, and may be quicker.
 */
async function afterIdle(
  client: EngineClient,
  sessionID: string,
  { hasPlugins }: Options,
): Promise<RunOutcome | undefined> {
  const messages = chatMessages((await client.session.messages({ sessionID })).data);
  const { error, finish } = messages.at(-1)?.info ?? {};
  // The event that tells of a failure may name no chat.
  if (error) return afterError(error);
  if (!hasPlugins) return { status: "completed" };
  if (nextGoalRound(messages) || nextContinuation(messages)) return undefined;
  const prompt = messages.findLast(({ info }) => info["role"] === "user");
  const isFollowUp = [ROUND_MARK, CONTINUATION_MARK].some(
    (mark) => prompt && isHiddenWith(mark, prompt),
  );
  if (!isFollowUp) return { status: "completed" };

  // Between two model calls of a turn its last reply looks finished, but the chat is still busy.
  const goesOn = !nonBlank(finish) || isBusyIn((await client.session.status()).data, sessionID);
  return goesOn ? undefined : { status: "completed" };
}

/** The chat may have ended unheard, or with an engine that crashed. No event will say so. */
async function afterBreak(client: EngineClient, sessionID: string, options: Options) {
  const { data: statuses, error } = await client.session.status();
  if (error || isBusyIn(statuses, sessionID)) return undefined;
  const last = chatMessages((await client.session.messages({ sessionID })).data).at(-1);
  if (!last) return undefined;
  if (last.info["error"]) return afterError(last.info["error"]);
  const isWhole = nonBlank(last.info["finish"]) && !last.parts.some(({ type }) => type === "tool");
  if (!isWhole) return ENGINE_STOPPED;
  return afterIdle(client, sessionID, options);
}

const isBusyIn = (statuses: unknown, chat: string) =>
  (fieldsOf(fieldsOf(statuses)[chat])["type"] ?? "idle") !== "idle";
