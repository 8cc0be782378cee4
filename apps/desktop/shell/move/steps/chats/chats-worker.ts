// The worker thread of the chats step: it runs one job after another.
import { parentPort } from "node:worker_threads";
import { isDiskFull } from "@ombrelay/foundation/files/disk-full";
import { errorCodeOf, messageOf } from "@ombrelay/foundation/values/errors";
import { type DatabaseJobs, databaseJobs } from "./chat-database.ts";

parentPort?.on("message", ({ job, args }: { job: keyof DatabaseJobs; args: unknown[] }) => {
  try {
    parentPort?.postMessage({ result: Reflect.apply(databaseJobs[job], undefined, args) });
  } catch (error) {
    const code = isDiskFull(error) ? "ENOSPC" : errorCodeOf(error);
    parentPort?.postMessage({ failure: { message: messageOf(error), code } });
  }
});
