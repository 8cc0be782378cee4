import { once } from "node:events";
import { stat } from "node:fs/promises";
import { Worker } from "node:worker_threads";
import { workerUrl } from "@ombrelay/foundation/process/worker-url";
import { errorCodeOf, messageOf } from "@ombrelay/foundation/values/errors";
import { remove, removeSidecars } from "../../staging.ts";
import type { MoveStepContext } from "../../step.ts";
import type { DatabaseJobs } from "./chat-database.ts";

/** A copy made while another engine writes may be torn, and the next one sound. */
const COPY_ATTEMPTS = 3;

/** Runs a job of `chat-database.ts` off the main thread. Await each before the next. */
export type RunJob = <Job extends keyof DatabaseJobs>(
  job: Job,
  ...args: Parameters<DatabaseJobs[Job]>
) => Promise<ReturnType<DatabaseJobs[Job]>>;

export async function withDatabaseThread<Result>(work: (run: RunJob) => Promise<Result>) {
  const worker = new Worker(workerUrl(import.meta.url, "chats-worker"));
  const crashed = once(worker, "error").then(([error]) => [{ crash: error }]);
  try {
    return await work(async (job, ...args) => {
      worker.postMessage({ job, args });
      const answered = once(worker, "message").catch(() => crashed);
      const [{ result, failure, crash }] = await Promise.race([answered, crashed]);
      if (crash) throw Object.assign(new Error(messageOf(crash)), { code: "worker_failed" });
      if (failure) throw Object.assign(new Error(failure.message), { code: failure.code });
      return result;
    });
  } finally {
    await worker.terminate();
  }
}

/** One sound file of a database, or the last problem and the last copy as it came. */
export async function consistentCopy(
  { roots, stageCopy, ensureFreeSpace }: MoveStepContext,
  run: RunJob,
  source: string,
): Promise<{ file: string } | { broken: string; raw: string }> {
  const bytes = (await sizeOf(source)) + (await sizeOf(`${source}-wal`));
  await ensureFreeSpace(3 * bytes, roots.machineRoot);
  for (let attempt = 1; ; attempt += 1) {
    const staged = await stageCopy(source);
    const file = `${staged}.whole`;
    try {
      await run("makeWhole", staged, file);
      return { file };
    } catch (error) {
      // A full disk or a worker that didn't start says nothing about the database.
      if (["ENOSPC", "worker_failed"].includes(errorCodeOf(error) ?? "")) throw error;
      await Promise.all([remove(file), remove(staged), removeSidecars(staged)]);
      // Opening a copy changes it, so what is set aside is a copy that was never opened.
      if (attempt === COPY_ATTEMPTS)
        return { broken: messageOf(error), raw: await stageCopy(source) };
    }
  }
}

export const sizeOf = (file: string) =>
  stat(file).then(
    ({ size }) => size,
    () => 0,
  );
