// Starts what `npm run build` has made, once, until it answers, and has its workers read a PDF.
import assert from "node:assert/strict";
import { join } from "node:path";
import { convertOffThread } from "../apps/server/src/agent/attachment-extractors/convert-off-thread.ts";
import { fixturePath } from "../apps/server/src/agent/attachment-extractors/testing/documents.ts";
import { makeFolder, startShipped } from "./bench/processes.ts";

setTimeout(() => {
  throw new Error("What was built gave no answer within 30 seconds.");
}, 30_000).unref();
await using folder = await makeFolder();
await using server = await startShipped(folder.path);
console.log(`What was built answers after ${server.startMs.toFixed(0)} ms.`);

const directory = join(folder.path, "chat-attachments");
const job = { original: fixturePath("lease.pdf"), name: "lease.pdf", mime: "", directory };
const workerFile = new URL("../dist/convert-worker.mjs", import.meta.url);
assert.equal((await convertOffThread(job, { workerFile, waitMs: 30_000 }))?.status, "ready");
console.log("Its workers convert a PDF.");
