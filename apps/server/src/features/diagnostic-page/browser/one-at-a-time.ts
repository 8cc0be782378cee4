/**
 * Runs the work once at a time. Whoever asks meanwhile shares the one run that follows, so an old
 * answer never takes a newer one's place.
 */
export function oneAtATime(work: () => Promise<void>): () => Promise<void> {
  let current: Promise<void> | undefined;
  let next: Promise<void> | undefined;

  function start() {
    next = undefined;
    current = work().finally(() => {
      current = undefined;
    });
    return current;
  }
  return () => {
    if (!current && !next) return start();
    next ??= Promise.resolve(current).then(start, start);
    return next;
  };
}
