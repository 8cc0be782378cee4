// Stores how runs end, and releases what a run held.
import { randomUUID } from "node:crypto";
import type { ScheduledRun } from "@ombrelay/types/scheduled-tasks";
import { getBrowserPort } from "../../core/desktop-slots/browser-port.ts";
import { logFailure, type RunSpan, type TaskContext } from "./needs.ts";
import { announceEnd } from "./notices.ts";
import { APP_CLOSED, type RunOutcome } from "./outcome.ts";
import type { RunChats } from "./run-chat.ts";
import type { RunTokens } from "./run-tokens.ts";

type RunOrder = Pick<ScheduledRun, "taskId" | "workspaceId" | "occurrence" | "trigger">;

export function createRunRecords(context: TaskContext, chats: RunChats, tokens: RunTokens) {
  const { store, clock, stopped, permissions } = context;

  /** Writes that failed, as on a full disk. A run left "running" would block its task for good. */
  const unsaved = new Set<() => void>();

  /** Does the write now, or else at a later `saveAgain`. Never throws. */
  function save(write: () => void): void {
    try {
      write();
      unsaved.delete(write);
    } catch (error) {
      if (!unsaved.has(write)) logFailure("record how a run ended", error);
      unsaved.add(write);
    }
  }

  const newRun = (order: RunOrder): ScheduledRun => ({
    ...order,
    id: randomUUID(),
    sessionId: null,
    startedAt: clock(),
    endedAt: null,
    status: "running",
    failureCode: null,
    failure: null,
    chatDeleted: false,
    model: null,
    needed: null,
    seen: false,
  });

  /** Afterwards the chat is an ordinary one, which the member can continue. */
  async function releaseChat({ workspaceId, sessionId }: ScheduledRun): Promise<void> {
    if (!workspaceId || !sessionId) return;
    tokens.drop(sessionId);
    permissions.endRun(sessionId);
    await chats.markRunChat(workspaceId, sessionId, false);
  }

  return {
    newRun,
    saveAgain: () => unsaved.forEach(save),

    /** Never throws. */
    async endRun(run: ScheduledRun, outcome: RunOutcome, span?: RunSpan): Promise<void> {
      if (run.sessionId) getBrowserPort()?.workEnded(run.sessionId);
      try {
        if (stopped.aborted) return store.endRun(run.id, APP_CLOSED, clock());
        span?.end(outcome.status === "failed" ? outcome.failureCode : undefined);
        await releaseChat(run);
        const endedAt = clock();
        save(() => {
          store.endRun(run.id, outcome, endedAt);
          if (!stopped.aborted) announceEnd(context, run, outcome);
        });
      } catch (error) {
        logFailure("record how a run ended", error);
      }
    },
  };
}
