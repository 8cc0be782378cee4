// A service's export pipeline: gates, queues and exporters.
import { createCollectorTransport, createRelay } from "./collector.ts";
import { createDroppedRecords } from "./dropped-records.ts";
import { gateExporter, gateLogs, gateSpans } from "./gates.ts";
import type { LevelSource, TelemetryLevel } from "./levels.ts";
import type { Source } from "./otlp.ts";
import { createBoundedQueue, DEFAULT_LIMITS, type Exporter, type Limits } from "./queue.ts";
import { type RelayTransport, SIGNALS, type Signal } from "./relay-transport.ts";
import {
  type RecordExporterMaker,
  transportLogExporter,
  transportMetricExporter,
  transportSpanExporter,
} from "./transport-exporters.ts";

/** To the relay as the member, or straight to a collector. */
export type ExportTarget = { environment: string; limits?: Partial<Limits> } & (
  | { transport: RelayTransport }
  | { endpoint: string; token: string }
);

/** Without a level source there are no gates: everything goes out. */
export function createPipeline(target: ExportTarget, source: Source, level?: LevelSource) {
  // A limit that the target leaves out keeps its default.
  const limits = { ...DEFAULT_LIMITS, ...target.limits };
  // The presence of the key decides which kind of target this is, and TypeScript narrows `target`
  // by it in both conditionals below.
  const isDirect = "endpoint" in target;
  const transport = isDirect
    ? createCollectorTransport({ ...target, timeoutMs: limits.timeoutMs })
    : target.transport;
  const gated = <Batch>(exporter: Exporter<Batch>, lowest: TelemetryLevel) =>
    level ? gateExporter(exporter, level, lowest) : exporter;

  // The order of construction matters: the drop counter reports through this exporter, and the
  // relay and both queues need the counter. Unlike the record exporters, this one is given no
  // callback for what it couldn't send.
  const metrics = gated(transportMetricExporter({ transport, source }), "performance");
  const dropped = createDroppedRecords(metrics, limits);
  const relay = isDirect
    ? createRelay({ ...target, transport, limits, countDropped: dropped.add })
    : undefined;
  if (relay) for (const signal of SIGNALS) relay.discard(signal, 0);

  // Records pushed out of a full queue and records the exporter reports as unsent add to the same
  // count for their signal.
  function queueFor<Item>(signal: Signal, exporterOver: RecordExporterMaker<Item>) {
    const countDropped = (records: number) => dropped.add(signal, "own", records);
    countDropped(0);
    const exporter = exporterOver({ transport, source, countUnsent: countDropped });
    return createBoundedQueue({ limits, exporter: gated(exporter, "errors"), countDropped });
  }
  const spanQueue = queueFor("traces", transportSpanExporter);
  const logQueue = queueFor("logs", transportLogExporter);

  return {
    relay,
    spans: level ? gateSpans(spanQueue, level) : { ...spanQueue, started: () => {} },
    logs: level ? gateLogs(logQueue, level) : logQueue,

    // Only what still waits in the two queues goes, uncounted. A batch already on its way is not
    // called back, and the relay is not touched.
    discardQueued(): void {
      spanQueue.clear();
      logQueue.clear();
    },

    // The drop counts go last, because the sends before them can still fail and add to them.
    async flush(): Promise<void> {
      await Promise.all([spanQueue.forceFlush(), logQueue.forceFlush()]);
      await relay?.flush();
      await dropped.flush();
    },

    // Same order as in flush: the counter has to outlive everything that may still report a drop
    // to it.
    async shutdown(): Promise<void> {
      await Promise.all([spanQueue.shutdown(), logQueue.shutdown()]);
      await relay?.shutdown();
      await dropped.shutdown();
    },
  };
}
