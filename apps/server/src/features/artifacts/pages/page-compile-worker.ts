// The thread that prepares pages. It posts one result for each job, and `null` whenever it has got
// further. A failure of the compiler itself ends the thread, which the host reports.
import { parentPort } from "node:worker_threads";
import { createPageCompiler } from "./compiler/compile-page.ts";
import type { PageJob } from "./page-source.ts";
import { preparePage } from "./prepare-page.ts";

const { compilePage } = createPageCompiler(import.meta.dirname);
const onProgress = () => parentPort?.postMessage(null);

parentPort?.on("message", async (job: PageJob) => {
  parentPort?.postMessage(await preparePage(job, { compilePage, onProgress }));
});
