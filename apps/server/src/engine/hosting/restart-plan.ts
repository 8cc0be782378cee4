// When an engine that keeps ending is started again, and when no more.

/** The waits before one restart after another; the last one repeats. */
export const RESTART_BACKOFF_MS: readonly number[] = [1000, 2000, 4000, 8000, 16_000, 30_000];
/** An engine that ran longer than this ended for a new reason. */
export const STABLE_AFTER_MS = 60_000;
/** Time for what passes by itself, such as protection software that holds the engine's file. */
export const GIVE_UP_AFTER_MS = 120_000;
export const MAX_RESTARTS = 5;
export const RESTART_WINDOW_MS = 600_000;

export type EngineSupervisionTimes = {
  backoffMs?: readonly number[];
  stableAfterMs?: number;
  giveUpAfterMs?: number;
};

type NextRestart =
  { waitMs: number; attempt: number } | { waitMs?: undefined; restarts: number; withinMs: number };

/** Asked at each end of the engine; without a `waitMs` it isn't started again. */
export function createRestartPlan({
  backoffMs = RESTART_BACKOFF_MS,
  stableAfterMs = STABLE_AFTER_MS,
  giveUpAfterMs = GIVE_UP_AFTER_MS,
}: EngineSupervisionTimes = {}) {
  let attempt = 0;
  let times: number[] = [];
  return ({ now, livedMs }: { now: number; livedMs: number }): NextRestart => {
    if (livedMs > stableAfterMs) {
      attempt = 0;
      times = [];
    }
    times = times.filter((time) => now - time <= RESTART_WINDOW_MS);
    const withinMs = now - (times[0] ?? now);
    if (times.length >= MAX_RESTARTS && withinMs >= giveUpAfterMs) {
      return { restarts: times.length, withinMs };
    }
    times.push(now);
    const waitMs = backoffMs[attempt] ?? backoffMs.at(-1) ?? 0;
    attempt += 1;
    return { waitMs, attempt };
  };
}
