// The undo history of a chat from an older installation is copied in the background. Until it is
// there, the engine would restore nothing and delete what the agent has created, so an undo waits.
import { setTimeout as wait } from "node:timers/promises";
import { readJsonObject } from "@ombrelay/foundation/files/json-object";
import type { Roots } from "@ombrelay/foundation/layout/folder-layout";
import { readChatsState } from "@ombrelay/foundation/move/chats-state";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { steadyNow } from "@ombrelay/foundation/values/steady-clock";
import { ApiError } from "../../core/http/errors.ts";

type Owner = Pick<Roots, "owner">;

export function movedChatUndo(chatId: string, { owner }: Owner): "ready" | "pending" | "off" {
  const { sessions, snapshots } = readChatsState(owner.chatsFile);
  const project = sessions[chatId];
  const history = typeof project === "string" && snapshots[project];
  if (history === "failed") return "off";
  return history === "pending" ? "pending" : "ready";
}

type Options = { roots: Owner; signal?: AbortSignal; waitMs?: number; pauseMs?: number };

/** Resolves once the chat's undo is ready, and rejects with a 409 when it isn't in time. */
export async function holdMovedChatUndo(
  chatId: string,
  { roots, signal, waitMs = 60_000, pauseMs = 500 }: Options,
): Promise<void> {
  const deadline = steadyNow() + waitMs;
  for (;;) {
    const state = movedChatUndo(chatId, roots);
    if (state === "ready") return;
    if (state === "off") {
      const { copiedFrom } = fieldsOf(readJsonObject(roots.owner.markFile)?.move);
      const verb = typeof copiedFrom === "string" ? "copied" : "moved";
      const message = `Undo is off for this older chat: its file history could not be copied when Plenvo ${verb}.`;
      throw new ApiError(409, "moved_chat_undo_off", message);
    }
    // An undo that nobody waits for any more must not change files later.
    if (steadyNow() >= deadline || signal?.aborted) {
      const message =
        "Undo on this older chat is not ready yet: its file history is still being copied. Try again in a moment.";
      throw new ApiError(409, "moved_chat_undo_pending", message);
    }
    await wait(pauseMs);
  }
}
