// A model's answer on its way to the engine, and those who watch it pass.
import { Readable } from "node:stream";

/** How an answer ended: to its last byte, broken off, or with nobody left who wants it. */
export type Ending = "whole" | "broken" | "left";

/** Sees each piece after it has gone on, and can change nothing. */
export type AnswerWatcher = {
  read(piece: Uint8Array): void;
  /** Called once. */
  end(ending: Ending): void;
};

export const isEventStream = ({ headers }: Response): boolean =>
  headers.get("content-type")?.includes("text/event-stream") ?? false;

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
        // A number is lost. The answer is the engine's and goes on.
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
    // Runs at every end, after the last byte has gone on.
    destroy(error, done) {
      if (ending === "left") source.cancel(error).catch(() => {});
      tell((watcher) => watcher.end(ending));
      done(error);
    },
  });
  return stream;
}
