// The worker thread that converts one attached file, and replies with one message.
import { parentPort, workerData } from "node:worker_threads";
import { convertInboxFile } from "./convert-inbox-file.ts";

parentPort?.postMessage(await convertInboxFile(workerData));
