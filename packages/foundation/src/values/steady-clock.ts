/**
 * Whole milliseconds that only go forward, from a start of their own. For durations and time limits
 * that are held in memory: the system's clock can be set at any time, and a limit that went by it
 * would then last for hours or end at once.
 */
export const steadyNow = (): number => Math.floor(performance.now());
