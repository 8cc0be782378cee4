// The worker thread of the chats step: it runs one job after another.
import { parentPort } from "node:worker_threads";
import { errorCodeOf, messageOf } from "@ombrelay/foundation/values/errors";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { type DatabaseJobs, databaseJobs } from "./chat-database.ts";

/**
 * SQLite's own result code for a full disk.
 */
const SQLITE_FULL = 13;

// Jobs run synchronously, so answers come in the order of the messages and need no job number.
parentPort?.on("message", ({ job, args }: { job: keyof DatabaseJobs; args: unknown[] }) => {
  try {
    parentPort?.postMessage({ result: Reflect.apply(databaseJobs[job], undefined, args) });
  } catch (error) {
    // A full disk gets the code that file system calls give, so one test covers both.
    const code = fieldsOf(error).errcode === SQLITE_FULL ? "ENOSPC" : errorCodeOf(error);
    parentPort?.postMessage({ failure: { message: messageOf(error), code } });
  }
});
