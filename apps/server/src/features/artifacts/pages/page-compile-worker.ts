// The compiler's thread: one result for each page. A failure of the compiler itself ends the thread,
// which the host reports.
import { parentPort } from "node:worker_threads";
import { createPageCompiler } from "./compiler/compile-page.ts";
import type { PageSource } from "./page-source.ts";

const { compilePage } = createPageCompiler(import.meta.dirname);

parentPort?.on("message", async (source: PageSource) => {
  parentPort?.postMessage(await compilePage(source));
});
