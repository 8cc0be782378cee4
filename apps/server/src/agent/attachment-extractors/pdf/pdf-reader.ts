// The text of PDFs, one extraction at a time, with a memory of the latest outcomes.
import { createJobQueue } from "@ombrelay/foundation/async/job-queue";
import { workerUrl } from "@ombrelay/foundation/process/worker-url";
import { digestOf } from "@ombrelay/foundation/values/secrets";
import { PdfEngineUnavailableError, type PdfExtraction } from "./job.ts";
import { type PdfLimits, readOnWorker } from "./read-off-thread.ts";

const DEFAULT_LIMITS: PdfLimits = {
  maxPages: 2000,
  maxChars: 16 * 1024 * 1024,
  timeoutMs: 20_000,
  maxMemoryGrowthBytes: 768 * 1024 * 1024,
  readMemory: () => process.memoryUsage.rss(),
};

const MAX_REMEMBERED_READS = 16;
const MAX_REMEMBERED_CHARS = 32 * 1024 * 1024;

type Read = { extraction: PdfExtraction } | { error: unknown };

export type PdfReader = ReturnType<typeof createPdfReader>;

/**
 * Make one for a thread. Each extraction is held to the growth of the whole process's memory, so two
 * at once would be blamed for each other's.
 */
export function createPdfReader({ workerFile = workerUrl(import.meta.url, "pdf-worker") } = {}) {
  const queue = createJobQueue();
  // The engine hands its plugins every PDF of a chat at every step, and one that was stopped would
  // spend its whole limit again each time.
  const memory = createReadMemory();

  async function readAnew(key: string, bytes: Uint8Array, limits: PdfLimits): Promise<Read> {
    try {
      return memory.keep(key, { extraction: await readOnWorker(workerFile, bytes, limits) });
    } catch (error) {
      return error instanceof PdfEngineUnavailableError ? { error } : memory.keep(key, { error });
    }
  }

  return {
    /** Throws `PdfEngineUnavailableError` when the fault is not the PDF's. */
    async extractPdfText(bytes: Uint8Array, options?: Partial<PdfLimits>): Promise<PdfExtraction> {
      const limits = { ...DEFAULT_LIMITS, ...options };
      const { maxPages, maxChars, timeoutMs, maxMemoryGrowthBytes } = limits;
      const key = [digestOf(bytes), maxPages, maxChars, timeoutMs, maxMemoryGrowthBytes].join(":");
      const read =
        memory.recall(key) ??
        (await queue.run(() => memory.recall(key) ?? readAnew(key, bytes, limits)));
      if ("error" in read) throw read.error;
      return read.extraction;
    },
  };
}

/** Drops the least recently used read first. */
function createReadMemory() {
  const reads = new Map<string, Read>();
  const sizeOf = (read: Read) => ("extraction" in read ? read.extraction.charCount : 0);
  const isOverfull = () =>
    reads.size > MAX_REMEMBERED_READS ||
    reads.values().reduce((sum, read) => sum + sizeOf(read), 0) > MAX_REMEMBERED_CHARS;

  function keep(key: string, read: Read): Read {
    if (sizeOf(read) > MAX_REMEMBERED_CHARS) return read;
    reads.delete(key);
    reads.set(key, read);
    while (isOverfull()) reads.delete(reads.keys().next().value!);
    return read;
  }

  return {
    keep,
    recall(key: string): Read | undefined {
      const read = reads.get(key);
      return read && keep(key, read);
    },
  };
}
