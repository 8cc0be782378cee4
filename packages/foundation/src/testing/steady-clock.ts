import type { TestContext } from "node:test";

/** Holds the clock of `steadyNow` still, and returns the function that moves it on. */
export function holdSteadyClock(t: TestContext) {
  let now = Math.floor(performance.now());
  t.mock.method(performance, "now", () => now);
  return (ms: number) => void (now += ms);
}
