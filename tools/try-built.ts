// Starts what `npm run build` has made, once, until it answers.
import { makeFolder, startShipped } from "./bench/processes.ts";

setTimeout(() => {
  throw new Error("What was built gave no answer within 30 seconds.");
}, 30_000).unref();
await using folder = await makeFolder();
await using server = await startShipped(folder.path);
console.log(`What was built answers after ${server.startMs.toFixed(0)} ms.`);
