// Runs each conversion on a worker of its own. A reader can hold its thread for seconds, and the
// server's thread also draws the app's windows.
import { Worker } from "node:worker_threads";
import { createJobQueue, type JobQueue } from "@ombrelay/foundation/async/job-queue";
import { workerUrl } from "@ombrelay/foundation/process/worker-url";
import type { Conversion, ConversionJob } from "./convert-inbox-file.ts";
import type { CopyKind } from "./copies/kinds.ts";

export const WAIT_MS = 5000;
export const LIMIT_MS = 120_000;
/** Enough for a workbook that fills every limit. Without a cap, running out would end the app. */
const HEAP_MB = 1024;

// A member may attach forty files at once, whose workers would together take gigabytes. A PDF is held
// to the growth of the whole process's memory, so it would then be refused as too large.
const pdfs = createJobQueue();
const others = createJobQueue();
export const turnsOf = (kind: CopyKind): JobQueue => (kind === "pdf" ? pdfs : others);

type Options = { waitMs?: number; limitMs?: number; heapMb?: number; workerFile?: URL };

/**
 * Resolves with the conversion, or with null when the worker failed or has not replied within
 * `waitMs`. A slow worker goes on until `limitMs`, and leaves its copy for a later reader to find.
 */
export function convertOffThread(
  job: ConversionJob,
  {
    waitMs = WAIT_MS,
    limitMs = LIMIT_MS,
    heapMb = HEAP_MB,
    workerFile = workerUrl(import.meta.url, "convert-worker"),
  }: Options = {},
): Promise<Conversion | null> {
  let worker: Worker;
  try {
    const resourceLimits = { maxOldGenerationSizeMb: heapMb };
    worker = new Worker(workerFile, { workerData: job, resourceLimits });
  } catch (error) {
    console.error("[ombrelay-server] could not start the text copy worker:", error);
    return Promise.resolve(null);
  }
  return new Promise((resolve) => {
    const wait = setTimeout(() => resolve(null), waitMs).unref();
    const limit = setTimeout(() => finish(null), limitMs).unref();
    function finish(conversion: Conversion | null) {
      clearTimeout(wait);
      clearTimeout(limit);
      void worker.terminate();
      resolve(conversion);
    }
    worker.once("message", finish);
    worker.once("exit", () => finish(null));
    worker.on("error", (error) => {
      console.error("[ombrelay-server] the text copy worker failed:", error);
      finish(null);
    });
    // After the listeners: adding one for messages would keep the process alive again.
    worker.unref();
  });
}
