// A message waits here until its project has read the current settings and connected its servers. The
// engine hears of it only then, so what ends a chat's work must end its waiting messages, too.
import { firstOf } from "@ombrelay/foundation/async/first-of";
import { ApiError } from "../../core/http/errors.ts";

type Message = { chat: string; workspaceId: string };

export type WaitingMessages = ReturnType<typeof createWaitingMessages>;

export function createWaitingMessages() {
  const waiting = new Map<AbortController, Message>();
  return {
    /** Rejects as soon as the message is stopped. It must not be sent then. */
    async hold(message: Message, getReady: (signal: AbortSignal) => Promise<void>): Promise<void> {
      const stop = new AbortController();
      const { signal } = stop;
      waiting.set(stop, message);
      try {
        await firstOf(getReady(signal), { signal });
      } finally {
        waiting.delete(stop);
      }
    },

    stop(isMeant: (message: Message) => boolean): void {
      for (const [stop, message] of waiting) {
        if (!isMeant(message)) continue;
        const advice = "Send it again if you still want it.";
        const text = `The message was stopped before the agent got it. ${advice}`;
        stop.abort(new ApiError(409, "message_stopped", text));
      }
    },
  };
}
