// A refresh revokes the former access token, and this installation's console sessions stay on it
// until they are handed the new one. Tokens go out in order, and never one older than the newest.
import { createJobQueue } from "@ombrelay/foundation/async/job-queue";
import { type SetTimer, setBackgroundTimer } from "../../sign-in/timers.ts";
import type { SessionsCallResult } from "./console-calls.ts";

const SESSIONS_REFRESH_RETRY_MS = [5000, 30_000, 120_000];

type Needs = {
  refreshSessions(accessToken: string): Promise<SessionsCallResult>;
  onFailed?(result: SessionsCallResult): void;
  setTimer?: SetTimer;
};

export function createSessionsHandOver(needs: Needs) {
  const { refreshSessions, onFailed, setTimer = setBackgroundTimer } = needs;
  const queue = createJobQueue();
  let generation = 0;

  function enqueue(accessToken: string, ofGeneration: number, retries: number): Promise<void> {
    const call = async () => {
      if (ofGeneration !== generation) return;
      const result = await refreshSessions(accessToken);
      if (result.ok) return;
      onFailed?.(result);
      const delayMs = SESSIONS_REFRESH_RETRY_MS[retries];
      if (delayMs === undefined || ofGeneration !== generation || !isWorthRetrying(result)) return;
      setTimer(() => void enqueue(accessToken, ofGeneration, retries + 1), delayMs);
    };
    // `refreshSessions` reports its failures as results, and nobody waits for a hand-over.
    return queue.run(call).catch(() => {});
  }

  return {
    /** Resolves when the first call for this token has ended or was dropped. */
    handOver: (accessToken: string) => enqueue(accessToken, ++generation, 0),
    /** Drops every queued call and pending retry. A later `handOver` works again. */
    stop() {
      generation += 1;
    },
  };
}

const isWorthRetrying = ({ status, code }: SessionsCallResult) =>
  status === undefined ? code === "vantor_unavailable" : status >= 500 || status === 429;
