// State that belongs to one running server, for functions that are given only its configuration.
// Everything else keeps its state in a factory.
import type { ServerConfig } from "./server-config.ts";

type Server = ServerConfig;

export type PerServer<Value> = {
  get(config: Server): Value | undefined;
  /** Returns the stored value, after storing the result of `create` if there was none. */
  getOrCreate(config: Server, create: () => Value): Value;
  set(config: Server, value: Value): void;
  delete(config: Server): void;
};

/** By server: one function for each value that it holds, which disposes of it. */
const cleanups = new WeakMap<Server, Set<(config: Server) => void>>();

/**
 * Declares a value that each server has for itself, and that is dropped when the server stops.
 * `onStop` ends whatever the value still runs then, such as a timer.
 */
export function perServer<Value>(onStop?: (value: Value) => void): PerServer<Value> {
  const values = new WeakMap<Server, Value>();

  function cleanUp(config: Server): void {
    const value = values.get(config);
    values.delete(config);
    if (value !== undefined) onStop?.(value);
  }

  function set(config: Server, value: Value): void {
    values.set(config, value);
    cleanups.set(config, (cleanups.get(config) ?? new Set()).add(cleanUp));
  }

  return {
    get: (config) => values.get(config),
    getOrCreate(config, create) {
      if (!values.has(config)) set(config, create());
      return values.get(config) as Value;
    },
    set,
    delete: (config) => void values.delete(config),
  };
}

const currentRun = perServer<symbol>();

/**
 * Returns the function that drops all of the server's values at its stop. That function does nothing
 * once another server has been started with the same configuration, since the values are then its.
 */
export function beginServerState(config: Server): () => void {
  const run = Symbol();
  currentRun.set(config, run);
  return () => {
    if (currentRun.get(config) !== run) return;
    for (const cleanUp of cleanups.get(config) ?? []) cleanUp(config);
    cleanups.delete(config);
  };
}
