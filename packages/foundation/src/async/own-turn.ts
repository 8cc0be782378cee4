import { setImmediate as nextTurn } from "node:timers/promises";
import { createJobQueue } from "./job-queue.ts";

const turns = createJobQueue();

/**
 * Waits for a turn of the event loop that no other caller shares. Await it before each of many pieces
 * of work that hold the thread for a moment, so that the windows and other requests come in between.
 */
export const ownTurn = (): Promise<void> => turns.run(() => nextTurn());
