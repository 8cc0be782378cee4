// The clients that keep the server busy: some write, some follow the engine's events.
import { setTimeout as pause } from "node:timers/promises";
import type { Chance } from "./chance.ts";
import { createLedger, type Ledger } from "./ledger.ts";
import type { Store } from "./stores.ts";

const WRITERS = 8;
const FOLLOWERS = 30;
/** Enough to lose some, and few enough to read them all often. */
const KEPT_BY_STORE = 12;
const LONGEST_PAUSE_MS = 60;

type Needs = {
  stores: readonly Store[];
  chance: Chance;
  /** Reads the engine's events until they end, and answers how many came. */
  follow(signal: AbortSignal): Promise<number>;
  onFailure(store: Store, error: unknown): void;
};

export type Clients = ReturnType<typeof startClients>;

export function startClients({ stores, chance, follow, onFailure }: Needs) {
  const ledgers = new Map<Store, Ledger>(stores.map((store) => [store, createLedger()]));
  const ending = new AbortController();
  const { signal } = ending;
  const writes = new Set<Promise<void>>();
  let mayWrite = Promise.resolve();
  let made = 0;
  const counts = { answered: 0, failed: 0, events: 0 };

  /** Writes to a store what the ledger then expects there. */
  async function write(store: Store, ledger: Ledger, chance: Chance): Promise<void> {
    const settled = ledger.settled();
    const isAdding = settled.length === 0 || chance.between(0, KEPT_BY_STORE) > settled.length;
    made += 1;
    const key = isAdding ? `K${made}` : chance.pick(settled);
    const value = `V${made}`;
    if (isAdding) return ledger.write(key, [value], () => store.add(key, value));
    const { change, remove } = store;
    if (change && (!remove || chance.between(0, 1) === 0)) {
      return ledger.write(key, [value], () => change(key, value));
    }
    if (remove) return ledger.write(key, [undefined], () => remove(key));
  }

  async function keepWriting(chance: Chance): Promise<void> {
    while (!signal.aborted) {
      await mayWrite;
      const store = chance.pick(stores);
      const done = write(store, ledgers.get(store)!, chance).then(
        () => void (counts.answered += 1),
        (error) => {
          counts.failed += 1;
          onFailure(store, error);
        },
      );
      writes.add(done);
      await done;
      writes.delete(done);
      await pause(chance.between(0, LONGEST_PAUSE_MS));
    }
  }

  async function keepFollowing(): Promise<void> {
    while (!signal.aborted) {
      counts.events += await follow(signal).catch(() => 0);
      await pause(LONGEST_PAUSE_MS);
    }
  }

  const all = [
    ...Array.from({ length: WRITERS }, (_, at) => keepWriting(chance.branch(`writer ${at}`))),
    ...Array.from({ length: FOLLOWERS }, keepFollowing),
  ];

  return {
    ledgers,
    counts,

    /** Two clients change the same thing, and others beside it, all at the same moment. */
    async collide(): Promise<void> {
      for (const store of stores) {
        const ledger = ledgers.get(store)!;
        const beside = Array.from({ length: WRITERS }, () => write(store, ledger, chance));
        const { change } = store;
        const [key] = ledger.settled();
        const both = [`V${(made += 1)}`, `V${(made += 1)}`];
        if (change && key) {
          const atOnce = () => Promise.all(both.map((value) => change(key, value)));
          beside.push(ledger.write(key, both, atOnce));
        }
        for (const done of await Promise.allSettled(beside)) {
          if (done.status === "rejected") onFailure(store, done.reason);
        }
      }
    },

    /** Done when no write is under way; none begins before the answer is called. */
    async rest(): Promise<() => void> {
      const next = Promise.withResolvers<void>();
      mayWrite = next.promise;
      await pause(0); // for whoever has just been let through
      await Promise.all(writes);
      return next.resolve;
    },
    async stop(): Promise<void> {
      ending.abort();
      await Promise.all(all);
    },
  };
}
