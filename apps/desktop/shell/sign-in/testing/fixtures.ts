import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { TestContext } from "node:test";
import { setTimeout as wait } from "node:timers/promises";
import type { SetTimer } from "../timers.ts";

export async function temporaryFolder(t: TestContext) {
  const folder = await mkdtemp(join(tmpdir(), "sign-in-"));
  t.after(() => rm(folder, { recursive: true, force: true }));
  return folder;
}

export function recordingLog() {
  const lines: string[] = [];
  const keep = (line: string) => void lines.push(line);
  return { lines, info: keep, warn: keep };
}

/** A clock that moves only when told to, with timers that fire only when told to. */
export function manualClock() {
  let time = Date.now();
  const timers = new Set<{ run(): void; delayMs: number }>();
  const setTimer: SetTimer = (run, delayMs) => {
    const timer = { run, delayMs };
    timers.add(timer);
    return () => void timers.delete(timer);
  };
  return {
    now: () => time,
    setTimer,
    delays: () => [...timers].map(({ delayMs }) => delayMs),
    advance(ms: number) {
      time += ms;
    },
    /** Moves on by the shortest delay, and runs that timer. */
    fireNext() {
      const next = [...timers].sort((a, b) => a.delayMs - b.delayMs)[0]!;
      timers.delete(next);
      time += next.delayMs;
      next.run();
    },
  };
}

/** Waits for work in the background. */
export async function until(isMet: () => unknown) {
  const deadline = AbortSignal.timeout(60_000);
  while (!(await isMet())) await wait(2, undefined, { signal: deadline });
}
