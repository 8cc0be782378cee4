import { setTimeout as pause } from "node:timers/promises";

/** Waits for the work, but no longer than until the abort, which it then throws. */
export async function unlessAborted<Result>(signal: AbortSignal, work: Promise<Result>) {
  const aborted = Promise.withResolvers<never>();
  const onAbort = () => aborted.reject(signal.reason);
  if (signal.aborted) onAbort();
  else signal.addEventListener("abort", onAbort, { once: true });
  try {
    return await Promise.race([work, aborted.promise]);
  } finally {
    signal.removeEventListener("abort", onAbort);
  }
}

/** Waits for the work, but no longer than that; the work itself goes on. */
export async function withinMs(ms: number, work: Promise<unknown>) {
  const answered = new AbortController();
  const over = pause(ms, undefined, { signal: answered.signal }).catch(() => {});
  await Promise.race([work, over]).finally(() => answered.abort());
}
