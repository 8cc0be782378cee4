// The clients that keep the server busy: some write, some follow the engine's events.
import { setTimeout as pause } from "node:timers/promises";
import type { Chance } from "./chance.ts";
import { createLedger, type Ledger } from "./ledger.ts";
import type { Store } from "./stores.ts";

const WRITERS = 12;
const FOLLOWERS = 30;
/** Enough to lose some, and few enough to read them all often. */
const KEPT_BY_STORE = 12;
const LONGEST_PAUSE_MS = 40;
const AFTER_FAILURE_MS = 200;

type Needs = {
  stores: readonly Store[];
  chance: Chance;
  writers?: number;
  followers?: number;
  /** Reads the engine's events until they end. */
  follow(signal: AbortSignal, onEvent: () => void): Promise<void>;
  onFailure(store: Store, error: unknown): void;
};

export type Clients = ReturnType<typeof startClients>;

export function startClients(needs: Needs) {
  const { stores, chance, writers = WRITERS, followers = FOLLOWERS, follow, onFailure } = needs;
  const ledgers = new Map<Store, Ledger>(stores.map((store) => [store, createLedger()]));
  const ending = new AbortController();
  const { signal } = ending;
  const counts = { answered: 0, failed: 0, events: 0 };
  const writes = new Set<Promise<void>>();
  const pausedUntil = new Map<Store, number>();
  let mayWrite = Promise.resolve();
  let named = 0;
  const nextValue = () => `V${(named += 1)}`;

  /** Adds, changes or removes something, and notes in the ledger what is there then. */
  async function write(store: Store, chance: Chance): Promise<void> {
    const ledger = ledgers.get(store)!;
    const { add, change, remove } = store;
    const settled = ledger.settled();
    const value = nextValue();
    const canOnlyAdd = settled.length === 0 || !(change || remove);
    if (canOnlyAdd || chance.between(0, KEPT_BY_STORE) > settled.length) {
      const key = `K${named}`;
      return ledger.write(key, [value], () => add(key, value));
    }
    const key = chance.pick(settled);
    if (change && (!remove || chance.between(0, 1) === 0)) {
      return ledger.write(key, [value], () => change(key, value));
    }
    if (remove) return ledger.write(key, [undefined], () => remove(key));
  }

  async function counted(store: Store, written: Promise<unknown>): Promise<void> {
    try {
      await written;
      counts.answered += 1;
    } catch (error) {
      counts.failed += 1;
      onFailure(store, error);
      await pause(AFTER_FAILURE_MS);
    }
  }

  async function keepWriting(chance: Chance): Promise<void> {
    for (; !signal.aborted; await pause(chance.between(0, LONGEST_PAUSE_MS))) {
      await mayWrite;
      const store = chance.pick(stores);
      if (Date.now() < (pausedUntil.get(store) ?? 0)) continue;
      pausedUntil.set(store, Date.now() + (store.pauseMs ?? 0));
      const done = counted(store, write(store, chance));
      writes.add(done);
      await done;
      writes.delete(done);
    }
  }

  async function keepFollowing(): Promise<void> {
    for (; !signal.aborted; await pause(AFTER_FAILURE_MS)) {
      await follow(signal, () => void (counts.events += 1)).catch(() => {});
    }
  }

  const all = [
    ...Array.from({ length: writers }, (_, at) => keepWriting(chance.branch(`writer ${at}`))),
    ...Array.from({ length: followers }, keepFollowing),
  ];

  return {
    ledgers,
    counts,

    /** Two clients change the same thing, and others something beside it, all at one moment. */
    async collide(): Promise<void> {
      for (const store of stores) {
        const atOnce = Array.from({ length: writers }, () => write(store, chance));
        const { change } = store;
        const ledger = ledgers.get(store)!;
        const [key] = ledger.settled();
        if (change && key) {
          const both = [nextValue(), nextValue()];
          const changeTwice = () => Promise.all(both.map((value) => change(key, value)));
          atOnce.push(ledger.write(key, both, changeTwice));
        }
        await Promise.all(atOnce.map((written) => counted(store, written)));
      }
    },

    /** Resolves when no write is in progress. None starts until the returned function is called. */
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
