/** A reply in the forms of the model API: whole, or streamed in small pieces. */
import { randomUUID } from "node:crypto";
import { setTimeout as delay, setImmediate as nextTurn } from "node:timers/promises";
import { tokensIn } from "./chat-request.ts";
import type { Reply } from "./reply.ts";

type Prompt = { model: string; promptTokens: number; cachedTokens: number; room: number };
type Delta = Record<string, unknown>;

/**
 * The reply is cut to its room once, before either form is made, so `whole` and `events` agree on
 * id, text, finish reason and usage.
 */
export function completionOf(reply: Reply, { model, promptTokens, cachedTokens, room }: Prompt) {
  const { reasoning, text, call, isCut } = withinRoom(reply, room);
  const head = { id: `r-${randomUUID()}`, created: Math.floor(Date.now() / 1000), model };
  const callId = `c-${randomUUID()}`;
  // A cut outranks a call: even when a shortened call is still sent, the reason is "length".
  const finish_reason = isCut ? "length" : call ? "tool_calls" : "stop";
  const reasoningTokens = tokensIn(reasoning);
  // Reasoning is part of completion_tokens and is also given by itself. Each is rounded up
  // separately: 5 bytes of reasoning and 5 of text make 2 + 2 = 4 tokens.
  const usage = {
    prompt_tokens: promptTokens,
    completion_tokens: reasoningTokens + tokensIn(text + (call ? call.name + call.arguments : "")),
    prompt_tokens_details: { cached_tokens: cachedTokens },
    reasoning_tokens: reasoningTokens,
  };

  return {
    whole() {
      const message = {
        role: "assistant",
        content: text,
        ...(reasoning && { reasoning_content: reasoning }),
        ...(call && { tool_calls: [{ id: callId, type: "function", function: call }] }),
      };
      const choices = [{ index: 0, message, finish_reason }];
      return { ...head, object: "chat.completion", choices, usage };
    },

    async *events(pauseMs: number) {
      const event = (data: unknown) => Buffer.from(`data: ${JSON.stringify(data)}\n\n`);
      const frame = (delta: Delta, finish_reason: string | null = null) =>
        event({
          ...head,
          object: "chat.completion.chunk",
          choices: [{ index: 0, delta, finish_reason }],
        });
      yield frame({ role: "assistant", content: "" });
      for (const delta of deltas()) {
        // Send each piece separately, even without a pause.
        await (pauseMs > 0 ? delay(pauseMs) : nextTurn());
        yield frame(delta);
      }
      // The finish reason comes after the last piece, in a frame with an empty delta; the usage
      // follows in one without choices.
      yield frame({}, finish_reason);
      yield event({ ...head, object: "chat.completion.chunk", choices: [], usage });
      yield Buffer.from("data: [DONE]\n\n");
    },
  };

  function* deltas(): Generator<Delta> {
    for (const piece of piecesOf(reasoning)) yield { reasoning_content: piece };
    for (const piece of piecesOf(text)) yield { content: piece };
    if (!call) return;
    // Only this first frame carries the call's id and name. The later ones add pieces of the
    // arguments, tied to it by index 0.
    const start = { name: call.name, arguments: "" };
    yield { tool_calls: [{ index: 0, id: callId, type: "function", function: start }] };
    for (const piece of piecesOf(call.arguments)) {
      yield { tool_calls: [{ index: 0, function: { arguments: piece } }] };
    }
  }
}

/** A few characters each; a long text has longer pieces, so that it doesn't take for ever. */
function piecesOf(text: string) {
  // 1,000 characters go in pieces of 6, 10,000 in pieces of 50, so a long text makes about 200
  // pieces. The `u` flag keeps a surrogate pair in one piece.
  const size = Math.max(6, Math.ceil(text.length / 200));
  return text.match(new RegExp(`[^]{1,${size}}`, "gu")) ?? [];
}

/** A reply longer than `max_tokens` breaks off, wherever that is. */
function withinRoom({ reasoning, text, call }: Reply, room: number) {
  // Here a token is four characters, not bytes. Reasoning draws on the room first, then text, then
  // the call's arguments; the call's name is free.
  let left = room * 4;
  const cut = (part: string) => {
    const kept = part.slice(0, left);
    left -= part.length;
    return kept;
  };
  const kept = {
    reasoning: cut(reasoning),
    text: cut(text),
    ...(call && left > 0 && { call: { ...call, arguments: cut(call.arguments) } }),
  };
  // With a room of 10, 10 characters of reasoning and 30 of text leave exactly 0: that isn't cut
  // by itself, but a call would be dropped, and its loss counts as a cut.
  return { ...kept, isCut: left < 0 || (call !== undefined && !kept.call) };
}
