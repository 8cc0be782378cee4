// Runs the page compiler on a worker: the bundler holds the thread that started it, and the server's
// thread also draws the app's windows. Starting it is costly, so one worker serves a run of compiles.
import { Worker } from "node:worker_threads";
import { createJobQueue } from "@ombrelay/foundation/async/job-queue";
import { workerUrl } from "@ombrelay/foundation/process/worker-url";
import { LIMIT_MS } from "../../../agent/attachment-extractors/convert-off-thread.ts";
import type { Compiled, PageSource } from "./page-source.ts";

/** How long a worker lives on after its last result. */
const IDLE_MS = 60_000;
/** Reaching it ends the worker and its compile, not the app. */
const HEAP_MB = 1024;

const STOPPED = { error: "The page could not be compiled: the compiler stopped." };
const LATE = { error: "The page could not be compiled: it took too long." };

export type CompileHost = ReturnType<typeof createCompileHost>;

/** Neither its worker nor its timers keep the process alive. */
export function createCompileHost({
  workerFile = workerUrl(import.meta.url, "page-compile-worker"),
  heapMb = HEAP_MB,
} = {}) {
  const queue = createJobQueue();
  let current: Worker | undefined;
  let idle: NodeJS.Timeout | undefined;

  function startWorker(): Worker | undefined {
    try {
      const worker = new Worker(workerFile, { resourceLimits: { maxOldGenerationSizeMb: heapMb } });
      // These stay for the worker's whole life, since it may also fail between two compiles.
      worker.on("error", (error) => {
        console.error("[ombrelay-server] the page compiler failed:", error);
        end(worker);
      });
      return worker.once("exit", () => end(worker));
    } catch (error) {
      console.error("[ombrelay-server] could not start the page compiler:", error);
      return undefined;
    }
  }

  function end(worker: Worker) {
    if (worker === current) current = undefined;
    void worker.terminate();
  }

  const compileOn = (worker: Worker, source: PageSource, limitMs: number, idleMs: number) =>
    new Promise<Compiled>((resolve) => {
      const limit = setTimeout(() => giveUp(LATE), limitMs).unref();
      const onStopped = () => giveUp(STOPPED);
      function onResult(result: Compiled) {
        idle = setTimeout(() => end(worker), idleMs).unref();
        settle(result);
      }
      function giveUp(result: Compiled) {
        end(worker);
        settle(result);
      }
      function settle(result: Compiled) {
        clearTimeout(limit);
        worker.off("message", onResult).off("error", onStopped).off("exit", onStopped);
        resolve(result);
      }
      worker.on("message", onResult).on("error", onStopped).on("exit", onStopped);
      // After the listeners: adding one for messages would keep the process alive again.
      worker.unref();
      worker.postMessage(source);
    });

  return {
    /** Compiles run one at a time, in the order asked. Never rejects. */
    compilePageOffThread: (source: PageSource, limitMs = LIMIT_MS, idleMs = IDLE_MS) =>
      queue.run(async (): Promise<Compiled> => {
        clearTimeout(idle);
        current ??= startWorker();
        return current ? compileOn(current, source, limitMs, idleMs) : STOPPED;
      }),
  };
}
