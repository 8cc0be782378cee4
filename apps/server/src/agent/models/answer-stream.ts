// Streams a model's response to the engine, and lets watchers observe it on the way.
import { Readable } from "node:stream";

/** How a response ended: complete, broken off upstream, or abandoned by the engine. */
export type Ending = "whole" | "broken" | "left";

/** Sees each chunk after it has been forwarded, and can't change it. */
export type AnswerWatcher = {
  read(piece: Uint8Array): void;
  /** Called once. */
  end(ending: Ending): void;
};

/**
 * A model may think for many minutes, so no call has a time limit. The limit is on its silence, since
 * a service that has lost the call keeps the connection open for good.
 */
const LONGEST_SILENCE_MS = 30 * 60_000;

/** `signal` ends a call that has brought nothing for too long. `watcher` has to see its response. */
export function limitSilence() {
  const limit = new AbortController();
  const { signal } = limit;
  const message = `it has sent nothing for ${LONGEST_SILENCE_MS / 60_000} minutes.`;
  const wait = () => setTimeout(() => limit.abort(new Error(message)), LONGEST_SILENCE_MS).unref();
  let timer = wait();
  const end = () => clearTimeout(timer);
  const watcher: AnswerWatcher = {
    read() {
      end();
      timer = wait();
    },
    end,
  };
  return { signal, watcher };
}

/** The body for the engine, read from the model API no faster than the engine takes it. */
export function watchedBody(
  body: ReadableStream<Uint8Array> | null,
  watchers: readonly (AnswerWatcher | undefined)[],
): Readable | null {
  const tell = (what: (watcher: AnswerWatcher) => void) => {
    for (const watcher of watchers) {
      try {
        if (watcher) what(watcher);
      } catch {
        // A failing watcher only loses a metric; the response must still reach the engine.
      }
    }
  };
  if (!body) {
    tell((watcher) => watcher.end("whole"));
    return null;
  }

  const source = body.getReader();
  let ending: Ending = "left";
  const stream = new Readable({
    read() {
      source.read().then(
        ({ done, value }) => {
          if (done) ending = "whole";
          stream.push(done ? null : value);
          if (!done) tell((watcher) => watcher.read(value));
        },
        (error) => {
          ending = "broken";
          stream.destroy(error);
        },
      );
    },
    // Runs however the stream ends, after the last byte has been forwarded.
    destroy(error, done) {
      if (ending === "left") source.cancel(error).catch(() => {});
      tell((watcher) => watcher.end(ending));
      done(error);
    },
  });
  return stream;
}
