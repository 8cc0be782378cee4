/** Enough to keep a disk busy, few enough that other work on it doesn't wait behind a walk. */
const AT_ONCE = 32;

/** Maps the items with `work`, keeping their order, with limited concurrency. */
export const mapBounded = <Item, Result>(
  items: readonly Item[],
  work: (item: Item) => Promise<Result>,
  atOnce = AT_ONCE,
): Promise<Result[]> => inPool(items, atOnce, (item) => work(item));

/**
 * Maps the items with at most `atOnce` calls of `work` running. The first failure aborts `failed`
 * and starts no further item. It is thrown once the running calls have ended, so that the caller
 * can clean up without anything still writing.
 */
export async function inPool<Item, Result>(
  items: readonly Item[],
  atOnce: number,
  work: (item: Item, failed: AbortSignal) => Promise<Result>,
): Promise<Result[]> {
  const results = new Array<Result>(items.length);
  const waiting = items.entries();
  const failure = new AbortController();
  const drain = async () => {
    for (const [at, item] of waiting) {
      if (failure.signal.aborted) return;
      results[at] = await work(item, failure.signal);
    }
  };
  const worker = () => drain().catch((error) => failure.abort(error));
  await Promise.all(Array.from({ length: Math.min(atOnce, items.length) }, worker));
  failure.signal.throwIfAborted();
  return results;
}
