import { useSyncExternalStore } from "react";

/** A value that components can follow. It is replaced, never changed in place. */
export type Store<Value> = {
  get(): Value;
  set(value: Value): void;
  update(change: (value: Value) => Value): void;
  /** Returns a function that ends the subscription. */
  subscribe(listener: () => void): () => void;
};

export function createStore<Value>(first: Value): Store<Value> {
  let value = first;
  const listeners = new Set<() => void>();
  const set = (next: Value) => {
    if (Object.is(next, value)) return;
    value = next;
    for (const listener of [...listeners]) listener();
  };
  return {
    get: () => value,
    set,
    update: (change) => set(change(value)),
    subscribe(listener) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
  };
}

/** A store whose value outlives the app's run, in the page's local storage. */
export function createSavedStore<Value>(key: string, usual: Value): Store<Value> {
  const read = (): Value => {
    try {
      return JSON.parse(localStorage.getItem(key) ?? "null") ?? usual;
    } catch {
      return usual; // a damaged preference is not worth a message
    }
  };
  const store = createStore(read());
  store.subscribe(() => localStorage.setItem(key, JSON.stringify(store.get())));
  // Another window of the app changed it.
  window.addEventListener("storage", (event) => event.key === key && store.set(read()));
  return store;
}

export const useStore = <Value>(store: Store<Value>): Value =>
  useSyncExternalStore(store.subscribe, store.get);
