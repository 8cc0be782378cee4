// Records what goes wrong in the main process, and the death of the runtime's other processes.
import type { EventEmitter } from "node:events";
import { format } from "node:util";
import type { LogFile } from "../log/log-file.ts";
import { asWord } from "./outcome-records.ts";

type Emitter = Pick<EventEmitter, "on">;
export type Watched = { process: Emitter; app: Emitter };

type Needs = {
  log: LogFile["write"];
  captureError(name: string, error: unknown): void;
  recordFailure(name: string, reason: unknown): void;
};

/**
 * `type` is read only for child processes; the renderer's event is handled without it.
 */
type ProcessExit = { type?: string; reason: string; exitCode: number };

export function watchCrashes(
  { process, app }: Watched,
  { log, captureError, recordFailure }: Needs,
) {
  // Unlike "uncaughtException", this event leaves the handling of the exception as it is.
  process.on("uncaughtExceptionMonitor", (error: unknown) => {
    // An error's stack normally includes its message, so the message alone serves only when the
    // stack is empty. Other thrown values are formatted as they are.
    const details = error instanceof Error ? error.stack || error.message : format(error);
    log("ERROR", `main.uncaught_exception ${details}`);
    captureError("main.uncaught_exception", error);
  });
  // In Node's default mode a listener here also keeps the rejection from being raised as an
  // uncaught exception, so removing it would change more than the records.
  process.on("unhandledRejection", (reason: unknown) =>
    captureError("main.unhandled_rejection", reason),
  );
  app.on(
    "render-process-gone",
    (_event: unknown, _page: unknown, { reason, exitCode }: ProcessExit) => {
      log("ERROR", format("renderer.process_gone", { reason, exitCode }));
      recordFailure("renderer.process_gone", reason);
    },
  );
  app.on("child-process-gone", (_event: unknown, { type, reason, exitCode }: ProcessExit) => {
    log("ERROR", format("child_process.gone", { type, reason, exitCode }));
    // The type becomes part of the record's name, so `asWord` reduces it first: the test's
    // "private type" ends up as "unknown".
    recordFailure(`child_process.gone.${asWord(type)}`, reason);
  });
}
