/**
 * Never runs the work twice at once. Callers in the meantime share one following run, so an old
 * response never overwrites a newer one.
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
