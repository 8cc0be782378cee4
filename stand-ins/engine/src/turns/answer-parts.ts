/** Lets a message's parts grow as the model's answer arrives. */
import type { Events } from "../events.ts";
import { newId } from "../store/ids.ts";
import type { MessageStore } from "../store/messages.ts";
import type { AssistantInfo, Part, PartContent, ToolPart, UserInfo } from "../store/types.ts";
import type { Ending, Piece } from "./model-answer.ts";

/** Often enough to look alive, and seldom enough that a long answer isn't stored a thousand times. */
const SHOW_EVERY_MS = 40;

export type AskedCall = { part: ToolPart; arguments: string };
type Needs = { messages: MessageStore; events: Events; directory: string };
type GrowingPart = Extract<Part, { type: "text" | "reasoning" }>;

/** Stores a part before publishing its event, since a listener may read it back at once. */
export function createPartKeeper({ messages, events, directory }: Needs) {
  return {
    keep(part: Part) {
      messages.savePart(part);
      events.publish(directory, "message.part.updated", { sessionID: part.sessionID, part });
    },
    add<Content extends PartContent>(info: { id: string; sessionID: string }, content: Content) {
      return { ...content, id: newId("prt"), messageID: info.id, sessionID: info.sessionID };
    },
  };
}
export type PartKeeper = ReturnType<typeof createPartKeeper>;

/** An answer to the member's message, of which nothing has arrived yet. */
export const beginAnswer = ({ id, sessionID, agent, model }: UserInfo): AssistantInfo => ({
  id: newId("msg"),
  sessionID,
  role: "assistant",
  parentID: id,
  time: { created: Date.now() },
  agent,
  ...model,
});

/** Consumes the whole response. Returns its tool calls, which are yet to run, and how it ended. */
export async function takeAnswer(
  info: AssistantInfo,
  pieces: AsyncGenerator<Piece, Ending>,
  { keep, add }: PartKeeper,
) {
  const calls: AskedCall[] = [];
  const latest = new Map<number, AskedCall>();
  let growing: GrowingPart | undefined;
  let isShown = true;
  const show = () => {
    if (!isShown && growing) keep(growing);
    isShown = true;
  };
  const timer = setInterval(show, SHOW_EVERY_MS);

  function take(piece: Piece) {
    if (piece.type === "call") {
      const known = latest.get(piece.index);
      // Some services give every call the same index, and tell them apart by their ids.
      if (known && (!piece.id || piece.id === known.part.callID))
        known.arguments += piece.arguments;
      else {
        show();
        growing = undefined;
        const callID = piece.id || newId("call");
        const state = { status: "pending" as const, input: {} };
        const part = add(info, { type: "tool" as const, tool: piece.name ?? "", callID, state });
        const call = { part, arguments: piece.arguments };
        calls.push(call);
        latest.set(piece.index, call);
        keep(part);
      }
    } else if (growing?.type === piece.type) {
      growing.text += piece.text;
      isShown = false;
    } else {
      show();
      const part: GrowingPart = add(info, { type: piece.type, text: piece.text });
      growing = part;
      keep(part);
    }
  }

  try {
    for (let next = await pieces.next(); ; next = await pieces.next()) {
      if (next.done) return { calls, ...next.value };
      take(next.value);
    }
  } finally {
    clearInterval(timer);
    show();
  }
}
