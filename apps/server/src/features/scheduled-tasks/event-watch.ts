// Listens to the engine's events of one folder for as long as a run lasts.
import { setTimeout as wait } from "node:timers/promises";
import type { EngineClient } from "../../core/engine-client/client.ts";

const RECONNECT_AFTER_MS = 1000;
const LISTEN_AGAIN_AFTER_MS = 100;

/** Stands among the events where the stream ended or broke. What happened meanwhile is not told. */
export const CONNECTION_BROKE = Symbol("the connection broke");

type Needs = {
  /** Returns a client for the engine as it is now; a restarted engine has another address. */
  connect(): Promise<EngineClient>;
  stopped: AbortSignal;
};

export type EventWatch = {
  /** They end only when the watch is closed. */
  events: AsyncIterable<unknown>;
  /** The client of the engine that the events come from. */
  client(): EngineClient;
  /** Closes the connection. Merely not reading would leave the engine queuing events for it. */
  close(): void;
};

/**
 * Resolves when the engine's events begin, since a chat made before could end without anybody hearing.
 * Undefined when there is no engine to listen to.
 */
export async function watchChats({ connect, stopped }: Needs): Promise<EventWatch | undefined> {
  let client = await connect();
  stopped.throwIfAborted();
  const closing = new AbortController();
  const { signal } = closing;
  const close = () => closing.abort();
  // Removed on close, so that ended runs leave nothing on the service's long-lived signal.
  stopped.addEventListener("abort", close, { signal });

  const stream = client.event.subscribe(signal);
  const first = await stream.next().catch(() => undefined);
  if (!first || first.done || signal.aborted) return void close();

  async function* listenAgain(afterMs: number) {
    await wait(afterMs, undefined, { signal, ref: false });
    client = await connect();
    const stream = client.event.subscribe(signal);
    // The first event says that the engine listens, so that nothing after it is missed.
    if (!(await stream.next()).done) yield CONNECTION_BROKE;
    yield* stream;
  }

  async function* events() {
    let current = stream;
    while (!signal.aborted) {
      // The engine ends the stream when it reads changed settings, as between a goal's rounds.
      let afterMs = LISTEN_AGAIN_AFTER_MS;
      try {
        yield* current;
      } catch {
        // The engine crashed or is restarting. That ends no run: the time limit does.
        afterMs = RECONNECT_AFTER_MS;
      }
      current = listenAgain(afterMs);
    }
  }

  return { events: events(), client: () => client, close };
}
