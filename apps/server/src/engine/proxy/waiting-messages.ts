// A message waits here until its project has read the current settings and connected its servers. The
// engine hears of it only then, so what ends a chat's work must end its waiting messages, too.
import { firstOf } from "@ombrelay/foundation/async/first-of";
import { createJobQueues } from "@ombrelay/foundation/async/job-queue";
import type { ServerConfig } from "../../core/config/server-config.ts";
import { isProject, type WorkspaceInfo } from "../../core/config/workspace-info.ts";
import { stopChat } from "../../core/engine-client/chats-of-projects.ts";
import { createWorkspaceOpencodeClient } from "../../core/engine-client/client.ts";
import { assertEngineCanWorkIn } from "../../core/engine-client/engine-folder.ts";
import { engineStateAfterRestart } from "../../core/engine-client/restarts.ts";
import { ApiError } from "../../core/http/errors.ts";

type Needs = {
  config: ServerConfig;
  /** Has the project's engine read the current settings and connect its servers. */
  getReadyForMessage(workspace: WorkspaceInfo): Promise<unknown>;
};

/** The first message of a new chat has no chat yet. */
type Message = { workspaceId: string; chat: string | undefined };

type Held = { workspace: WorkspaceInfo; chat?: string; isHandedOver?: boolean };

export type WaitingMessages = ReturnType<typeof createWaitingMessages>;

export function createWaitingMessages({ config, getReadyForMessage }: Needs) {
  const waiting = new Map<AbortController, Message>();
  /** By chat. What was sent seconds apart goes out together after the wait, and must keep its order. */
  const turns = createJobQueues();

  async function getReady(workspace: WorkspaceInfo, signal: AbortSignal) {
    await engineStateAfterRestart(config, signal);
    if (isProject(workspace)) await assertEngineCanWorkIn(workspace.path);
    await getReadyForMessage(workspace);
  }

  return {
    /**
     * Calls `send` once the engine is ready for the message, and rejects as soon as that is stopped.
     * `send` must not hand it over either once its signal aborts: it may find that the engine has
     * ended, and wait for the next one.
     *
     * With `isHandedOver`, `send` settles once the engine has the message, and the chat's next one waits
     * for that.
     */
    async hold<Answer>(
      { workspace, chat, isHandedOver }: Held,
      send: (stopped: AbortSignal) => Promise<Answer>,
    ): Promise<Answer> {
      const stop = new AbortController();
      const { signal } = stop;
      waiting.set(stop, { workspaceId: workspace.id, chat });
      const inOrder = <Result>(job: () => Promise<Result>) => (chat ? turns.run(chat, job) : job());
      const ready = () => firstOf(getReady(workspace, signal), { signal });
      async function handOver() {
        await ready();
        const answer = await send(signal);
        // With a large attachment that takes seconds. A Stop meanwhile found nothing to stop.
        if (signal.aborted && chat)
          await stopChat(createWorkspaceOpencodeClient(config, workspace), chat);
        return answer;
      }
      try {
        if (isHandedOver) return await inOrder(handOver);
        await inOrder(ready);
        return await send(signal);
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
