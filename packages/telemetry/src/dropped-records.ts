// The one metric: how many records were dropped instead of sent.
import { type Exporter, exportWithin, type Limits } from "./queue.ts";
import type { Signal } from "./relay-transport.ts";

/** A service's own records, or those it passes on for others. */
export type Origin = "own" | "relay";

export type DropCounts = {
  /** When the counting began. */
  since: number;
  series: { signal: Signal; origin: Origin; records: number }[];
};

export function createDroppedRecords(
  exporter: Exporter<DropCounts>,
  { metricsIntervalMs, timeoutMs }: Pick<Limits, "metricsIntervalMs" | "timeoutMs">,
) {
  const counts: DropCounts = { since: Date.now(), series: [] };

  async function flush(): Promise<void> {
    await exportWithin(exporter, counts, Math.min(timeoutMs, metricsIntervalMs));
  }
  const timer = setInterval(flush, metricsIntervalMs).unref();

  return {
    /** Adding 0 makes the series exist from the start. */
    add(signal: Signal, origin: Origin, records: number): void {
      const known = counts.series.find((one) => one.signal === signal && one.origin === origin);
      if (known) known.records += records;
      else counts.series.push({ signal, origin, records });
    },
    flush,
    async shutdown(): Promise<void> {
      clearInterval(timer);
      await flush();
      await exporter.shutdown?.();
    },
  };
}
