type Limits<Late> = {
  ms?: number;
  /** Gives the result, or throws, when the time is up. Without it the result is undefined. */
  onTimeout?: () => Late;
  /** Its abort rejects with its reason. */
  signal?: AbortSignal;
};

/**
 * Waits for whichever comes first: the work, the timer or the abort. It only ends the waiting, so it
 * is for work that can't be cancelled; a later failure of that work is ignored.
 */
export async function firstOf<Value, Late = undefined>(
  work: Promise<Value>,
  { ms, onTimeout, signal }: Limits<Late>,
): Promise<Value | Late> {
  const timeUp = Promise.withResolvers<void>();
  const timer = ms === undefined ? undefined : setTimeout(timeUp.resolve, ms);
  const abort = () => timeUp.reject(signal?.reason);
  if (signal?.aborted) abort();
  signal?.addEventListener("abort", abort);
  try {
    return await Promise.race([work, timeUp.promise.then(() => onTimeout?.() as Late)]);
  } finally {
    clearTimeout(timer);
    signal?.removeEventListener("abort", abort);
  }
}
