/** A browser opens six connections to a server, and what the member does needs some of them. */
const AT_ONCE = 2;

/**
 * Does the work for the first item alone, then for the others a few at a time. A failure stops
 * nothing: the first one is thrown when all are done.
 */
export async function inTurns<Item>(items: Item[], work: (item: Item) => Promise<void>) {
  const failures: unknown[] = [];
  async function workOff(some: Iterable<Item>) {
    for (const item of some) await work(item).catch((error) => failures.push(error));
  }
  await workOff(items.slice(0, 1));
  const others = items.slice(1).values();
  await Promise.all(Array.from({ length: AT_ONCE }, () => workOff(others)));
  if (failures.length > 0) throw failures[0];
}
