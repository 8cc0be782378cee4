// Prepares pages on a worker: the lint and the bundler hold their thread, and the server's thread also
// draws the app's windows. Starting the bundler is costly, so one worker serves a run of pages.
import { Worker } from "node:worker_threads";
import { createJobQueue } from "@ombrelay/foundation/async/job-queue";
import { workerUrl } from "@ombrelay/foundation/process/worker-url";
import { LIMIT_MS } from "../../../agent/attachment-extractors/convert-off-thread.ts";
import type { PageJob, PreparedPage } from "./page-source.ts";

/** How long a worker lives on after its last result. */
const IDLE_MS = 60_000;
/** Reaching it ends the worker and its compile, not the app. */
const HEAP_MB = 1024;

const STOPPED = { error: "The page could not be compiled: the compiler stopped." };
const LATE = { error: "The page could not be compiled: it took too long." };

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

  const prepareOn = (worker: Worker, job: PageJob, limitMs: number, idleMs: number) =>
    new Promise<PreparedPage>((resolve) => {
      const limit = setTimeout(() => giveUp(LATE), limitMs).unref();
      const onStopped = () => giveUp(STOPPED);
      function onResult(result: PreparedPage | null) {
        if (result === null) return void limit.refresh();
        idle = setTimeout(() => end(worker), idleMs).unref();
        settle(result);
      }
      function giveUp(result: PreparedPage) {
        end(worker);
        settle(result);
      }
      function settle(result: PreparedPage) {
        clearTimeout(limit);
        worker.off("message", onResult).off("error", onStopped).off("exit", onStopped);
        resolve(result);
      }
      worker.on("message", onResult).on("error", onStopped).on("exit", onStopped);
      // After the listeners: adding one for messages would keep the process alive again.
      worker.unref();
      worker.postMessage(job);
    });

  return {
    /**
     * Jobs run one at a time, in the order asked. The limit is that of each file. Never rejects.
     */
    preparePageOffThread: (job: PageJob, limitMs = LIMIT_MS, idleMs = IDLE_MS) =>
      queue.run(async (): Promise<PreparedPage> => {
        clearTimeout(idle);
        current ??= startWorker();
        return current ? prepareOn(current, job, limitMs, idleMs) : STOPPED;
      }),
  };
}

/** One for the process, so that at most one compiler is in memory. It starts at the first page. */
export const { preparePageOffThread } = createCompileHost();
