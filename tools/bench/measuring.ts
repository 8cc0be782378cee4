// How the bench compares: the two sides alternate in short rounds, so that other load on the
// machine affects both alike.

import { monitorEventLoopDelay } from "node:perf_hooks";

/** The value below which the given share of all lies. */
export function quantile(values: readonly number[], share: number): number {
  const sorted = values.toSorted((a, b) => a - b);
  return sorted[Math.min(sorted.length - 1, Math.floor(sorted.length * share))] ?? Number.NaN;
}

export const median = (values: readonly number[]): number => quantile(values, 0.5);

type Side = () => Promise<number>;

type Comparison = { ratio: number; ours: number; theirs: number };

/** The median of each round's ratio, and each side's own median. The first round only warms up. */
export async function compare(rounds: number, ours: Side, theirs: Side): Promise<Comparison> {
  const [own, others]: [number[], number[]] = [[], []];
  for (let round = 0; round <= rounds; round++) {
    // Alternate the order, since the second side finds a warmer machine.
    const isFirst = round % 2 === 0;
    const early = isFirst ? await ours() : undefined;
    const other = await theirs();
    const value = early ?? (await ours());
    if (round === 0) continue;
    own.push(value);
    others.push(other);
  }
  const ratios = own.map((value, at) => value / (others[at] ?? Number.NaN));
  return { ratio: median(ratios), ours: median(own), theirs: median(others) };
}

/** A comparison of times as a row shows it. */
export const asRatioOfTimes = ({ ratio, ours, theirs }: Comparison) => ({
  value: ratio,
  from: `${ours.toFixed(0)} : ${theirs.toFixed(0)} ms`,
});

/** In milliseconds. */
export async function timed(work: () => unknown): Promise<number> {
  const began = performance.now();
  await work();
  return performance.now() - began;
}

/** For how long the work keeps the thread from anything else at a time, in milliseconds. */
export async function standstillDuring(work: () => Promise<unknown>): Promise<number> {
  const delay = monitorEventLoopDelay();
  delay.enable();
  await work();
  delay.disable();
  return delay.max / 1e6;
}
