import type { EventEmitter } from "node:events";

type Emitter = Pick<EventEmitter, "emit">;

/**
 * Raises an event whose first argument is an event object with the given fields.
 * Returns whether a listener called `preventDefault()`.
 */
export function raise(emitter: Emitter, name: string, fields = {}, ...args: unknown[]): boolean {
  const event = {
    ...fields,
    defaultPrevented: false,
    preventDefault() {
      event.defaultPrevented = true;
    },
  };
  emitSafely(emitter, name, event, ...args);
  return event.defaultPrevented;
}

/** A listener's error becomes an uncaught exception of the app, and the runtime finishes its step. */
export function emitSafely(emitter: Emitter, name: string, ...args: unknown[]): void {
  callSafely(() => emitter.emit(name, ...args));
}

export function callSafely<Result>(appCode: () => Result): Result | undefined {
  try {
    return appCode();
  } catch (error) {
    throwUncaught(error);
  }
}

export function throwUncaught(error: unknown): void {
  process.nextTick(() => {
    throw error;
  });
}
