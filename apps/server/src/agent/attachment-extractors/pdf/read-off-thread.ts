// Reads one PDF on a worker that is ended at a limit of time or memory. The library sets no bound of
// its own, and a file of 80 KiB can inflate to more than a gigabyte.
import { Worker } from "node:worker_threads";
import { isRecord } from "@ombrelay/foundation/values/plain-object";
import { PdfEngineUnavailableError, type PdfExtraction, type PdfJob } from "./job.ts";

const MEMORY_POLL_MS = 50;

export type PdfLimits = {
  maxPages: number;
  maxChars: number;
  timeoutMs: number;
  /** Growth of the whole process's resident memory from the start of the extraction. */
  maxMemoryGrowthBytes: number;
  readMemory(): number;
};

export async function readOnWorker(
  workerFile: URL,
  bytes: Uint8Array,
  { maxPages, maxChars, timeoutMs, maxMemoryGrowthBytes, readMemory }: PdfLimits,
): Promise<PdfExtraction> {
  // One copy that is transferred: cloning the bytes into a worker costs four times their size.
  const job: PdfJob = { bytes: new Uint8Array(bytes), maxPages, maxChars };
  const baseline = readMemory();
  const worker = startWorker(workerFile, job);
  const { promise: reply, resolve, reject } = Promise.withResolvers<unknown>();
  const clock = setTimeout(() => {
    reject(new Error(`PDF text extraction took longer than ${timeoutMs / 1000} s.`));
  }, timeoutMs);
  const watch = setInterval(() => {
    if (readMemory() - baseline <= maxMemoryGrowthBytes) return;
    const limit = Math.round(maxMemoryGrowthBytes / (1024 * 1024));
    reject(new Error(`PDF text extraction used more than ${limit} MiB of memory.`));
  }, MEMORY_POLL_MS);
  worker.once("message", resolve);
  worker.on("error", (error: NodeJS.ErrnoException) => {
    // A missing worker file is not thrown at the start, but reported here.
    const isMissing = error.code?.endsWith("MODULE_NOT_FOUND");
    reject(isMissing ? new PdfEngineUnavailableError(error) : error);
  });
  worker.once("exit", (code) => {
    reject(new Error(`PDF text extraction stopped with exit code ${code}.`));
  });
  try {
    return extractionIn(await reply);
  } finally {
    clearTimeout(clock);
    clearInterval(watch);
    void worker.terminate();
  }
}

function startWorker(file: URL, job: PdfJob): Worker {
  try {
    return new Worker(file, { workerData: job, transferList: [job.bytes.buffer as ArrayBuffer] });
  } catch (error) {
    throw new PdfEngineUnavailableError(error);
  }
}

function extractionIn(reply: unknown): PdfExtraction {
  const { extraction, failure, engineUnavailable } = isRecord(reply) ? reply : {};
  if (isRecord(extraction)) return extraction as PdfExtraction;
  if (typeof failure !== "string" || typeof engineUnavailable !== "boolean") {
    throw new Error("PDF text extraction returned something unreadable.");
  }
  throw engineUnavailable ? new PdfEngineUnavailableError(failure) : new Error(failure);
}
