import { uptime } from "node:os";

/**
 * Whole milliseconds that only go forward, from a start of their own. For durations and time limits
 * that are held in memory: the system's clock can be set at any time, and a limit that went by it
 * would then last for hours or end at once.
 */
export const steadyNow = (): number => Math.floor(performance.now());

/**
 * The same, but the computer's sleep counts on every system, and it may only go on once a second. For
 * what ends elsewhere meanwhile, such as a session at the cloud.
 */
export const steadyNowWithSleep = (): number => Math.floor(uptime() * 1000);
