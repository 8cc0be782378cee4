// Waits for the engine that the server manages: it restarts by itself after a crash.
import { setTimeout as wait } from "node:timers/promises";
import type { ManagedEngineState, ServerConfig } from "../config/server-config.ts";

type Managed = Pick<ServerConfig, "managedEngineState">;

const POLL_MS = 50;
const EXIT_SEEN_WAIT_MS = 1000;
/** Longer than a first restart and its checks take. */
const RESTART_WAIT_MS = 30_000;

/** Its state after at most `limitMs`, or as soon as it isn't `state` any more. */
async function stateAfter(
  state: ManagedEngineState,
  { managedEngineState }: Managed,
  limitMs: number,
  signal?: AbortSignal,
): Promise<ManagedEngineState | undefined> {
  const giveUpAt = performance.now() + limitMs;
  while (managedEngineState?.() === state && performance.now() < giveUpAt) {
    await wait(POLL_MS, undefined, { signal });
  }
  return managedEngineState?.();
}

/** Its state once the server has had time to notice that it exited. */
export const engineStateAfterNoAnswer = (config: Managed) =>
  stateAfter("running", config, EXIT_SEEN_WAIT_MS);

/** Its state once a restart that is under way has ended, or has taken too long. */
export const engineStateAfterRestart = (config: Managed, signal?: AbortSignal) =>
  stateAfter("restarting", config, RESTART_WAIT_MS, signal);

/**
 * Calls `ask` once a restart that is under way has ended, and again if the engine turns out to have ended
 * unnoticed and `mayRepeat` allows it after the error. By then the engine has another address.
 */
export async function askRunningEngine<Answer>(
  config: Managed,
  ask: () => Promise<Answer>,
  mayRepeat: (error: unknown) => boolean,
  signal?: AbortSignal,
): Promise<Answer> {
  await engineStateAfterRestart(config, signal);
  try {
    return await ask();
  } catch (error) {
    if (!mayRepeat(error) || (await engineStateAfterNoAnswer(config)) !== "restarting") throw error;
    await engineStateAfterRestart(config, signal);
    return ask();
  }
}
