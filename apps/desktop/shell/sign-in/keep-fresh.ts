// Refreshes on a timer, so that the cloud always holds a live token for the console sessions.
import {
  FORCED_REFRESH_MIN_GAP_MS,
  type GetAccessToken,
  KEEP_FRESH_RETRY_MS,
  REFRESH_BEFORE_EXPIRY_MS,
} from "./access-tokens.ts";
import type { SetTimer } from "./timers.ts";

const KEEP_FRESH_MAX_INTERVAL_MS = 55 * 60_000;

type Needs = {
  /** Undefined while nobody is signed in. */
  expiresAt(): number | undefined;
  lastRefreshedAt(): number;
  getAccessToken: GetAccessToken;
  now(): number;
  setTimer: SetTimer;
};

export function createKeepFresh(needs: Needs) {
  const { getAccessToken, now, setTimer } = needs;
  let isOn = false;
  let clearTimer: (() => void) | undefined;

  function usualDelayMs(expiresAt: number) {
    // Without the gap, tokens of five minutes or less would be refreshed without a pause.
    const dueAt = Math.max(
      expiresAt - REFRESH_BEFORE_EXPIRY_MS,
      needs.lastRefreshedAt() + FORCED_REFRESH_MIN_GAP_MS,
    );
    return Math.min(Math.max(dueAt - now(), 0), KEEP_FRESH_MAX_INTERVAL_MS);
  }

  function schedule(delayMs?: number) {
    clearTimer?.();
    const expiresAt = needs.expiresAt();
    if (!isOn || expiresAt === undefined) return;
    clearTimer = setTimer(() => {
      getAccessToken({ forceRefresh: true }).then(
        () => schedule(),
        () => schedule(KEEP_FRESH_RETRY_MS),
      );
    }, delayMs ?? usualDelayMs(expiresAt));
  }

  return {
    schedule,
    switchTo(on: boolean) {
      isOn = on;
      schedule();
    },
  };
}
