/** Starts a one-shot timer and returns a function that clears it. */
export type SetTimer = (run: () => void, delayMs: number) => () => void;

/** A timer that never keeps the app from quitting. */
export const setBackgroundTimer: SetTimer = (run, delayMs) => {
  const timer = setTimeout(run, delayMs).unref();
  return () => clearTimeout(timer);
};
