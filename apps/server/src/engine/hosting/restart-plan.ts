// When a crashing engine is restarted, and when to give up.

/** The delays before successive restarts; the last one repeats. */
export const RESTART_BACKOFF_MS: readonly number[] = [1000, 2000, 4000, 8000, 16_000, 30_000];
/** An engine that ran longer than this counts as stable, and its exit starts a new series. */
export const STABLE_AFTER_MS = 60_000;
/** Long enough for a temporary cause to pass, such as a virus scanner locking the engine's file. */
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

/** Consulted at each exit of the engine. A result without `waitMs` means no restart. */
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
