/** Which sessions are busy. A session has one run at a time. */
import type { Events } from "../events.ts";
import type { MessageStore } from "../store/messages.ts";
import type { Session } from "../store/types.ts";
import { describeFailure } from "./failures.ts";

export type Status =
  | { type: "idle" }
  | { type: "busy" }
  | { type: "retry"; attempt: number; message: string; next: number };
export type RunContext = { signal: AbortSignal; setStatus(status: Status): void };
type Work = (context: RunContext) => Promise<void>;
type Run = {
  directory: string;
  stop: AbortController;
  status: Status;
  /** What was asked for meanwhile. A turn answers every message there is, so the latest will do. */
  next?: Work;
  done: Promise<void>;
};
export type Runs = ReturnType<typeof createRuns>;
type Needs = { events: Events; messages: MessageStore };

export function createRuns({ events, messages }: Needs) {
  // Holds busy sessions only: an entry exists from start until carryOut removes it, so its
  // presence is the test for being busy.
  const runs = new Map<string, Run>();

  async function carryOut(session: Session, run: Run, asked: Work) {
    const { id: sessionID, directory } = session;
    const { signal } = run.stop;
    const tell = (type: string, more = {}) =>
      events.publish(directory, type, { sessionID, ...more });
    const setStatus = (status: Status) => {
      run.status = status;
      tell("session.status", { status });
    };
    setStatus({ type: "busy" });
    // After a stop the waiting work is dropped. A failure without a stop doesn't end the loop, so
    // the next work still runs.
    for (let work: Work | undefined = asked; work; work = signal.aborted ? undefined : run.next) {
      // Cleared before the work starts, so whatever is asked during it is seen afterwards and gets
      // a round of its own.
      run.next = undefined;
      try {
        await work({ signal, setStatus });
      } catch (error) {
        const failure = describeFailure(error, signal);
        if (failure.name === "UnknownError") console.error(`${sessionID} failed:`, error);
        tell("session.error", { error: failure });
      }
    }
    // No await lies between the last look at `run.next` and this removal, so no work can slip into
    // a run that won't take it up.
    runs.delete(sessionID);
    messages.markIdle(sessionID);
    tell("session.status", { status: { type: "idle" } });
    tell("session.idle");
  }

  /** Resolves once the session is idle, with whether anything was running. */
  async function abort(sessionID: string) {
    const run = runs.get(sessionID);
    run?.stop.abort(new DOMException("The run was stopped.", "AbortError"));
    // The stop is only a signal: the entry stays until the work has settled and carryOut has
    // cleaned up.
    await run?.done;
    return run !== undefined;
  }

  /** Starts the work after what the session is doing now. */
  async function start(session: Session, work: Work): Promise<void> {
    const current = runs.get(session.id);
    if (current?.stop.signal.aborted) {
      // Work that arrives after a stop isn't cancelled by it.
      await current.done;
      // Starts over instead of going on, because another caller that waited for the same stop may
      // have begun a new run.
      return start(session, work);
    }
    if (current) {
      // Replaces work that was already waiting: when B and then C are asked during A, A and C run.
      // All three callers share one promise, which resolves after C.
      current.next = work;
      return current.done;
    }
    messages.markRunning(session.id);
    const { directory } = session;
    const status = { type: "busy" as const };
    const run: Run = { directory, status, stop: new AbortController(), done: Promise.resolve() };
    // Must precede carryOut, which runs synchronously up to its first await and so may already
    // start the work. The resolved `done` above only fills the field until the real promise is
    // there.
    runs.set(session.id, run);
    run.done = carryOut(session, run, work);
    return run.done;
  }

  return {
    start,
    isBusy: (sessionID: string) => runs.has(sessionID),
    abort,
    abortAll: () => Promise.all([...runs.keys()].map(abort)),
    // Idle sessions are absent from the result.
    statuses: (directory: string) =>
      Object.fromEntries(
        [...runs]
          .filter(([, run]) => run.directory === directory)
          .map(([id, run]) => [id, run.status]),
      ),
  };
}
