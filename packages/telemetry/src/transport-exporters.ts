// Exporters over the relay transport. Without a sign-in only errors go out, and no metrics.
import type { DropCounts } from "./dropped-records.ts";
import { type LogRecord, WARN } from "./log-records.ts";
import type { Source } from "./otlp.ts";
import type { Exporter } from "./queue.ts";
import type { RelayTransport, Signal } from "./relay-transport.ts";
import type { Span } from "./spans.ts";

type Needs = {
  transport: RelayTransport;
  source: Source;
  /** Called with the number of records that aren't sent because nobody is signed in. */
  countUnsent(records: number): void;
};

export type RecordExporterMaker<Item> = (needs: Needs) => Exporter<Item[]>;

/**
 * Loaded at the first conversion, so a batch that needs no JSON doesn't pull in the OTLP code from
 * here.
 */
const loadOtlp = () => import("./otlp.ts");

export const transportSpanExporter: RecordExporterMaker<Span> = (needs) =>
  recordExporter(needs, "traces", {
    // A span with an exception event counts as an error even if it wasn't marked as failed.
    isError: ({ failed, events }) => failed || events.some(({ name }) => name === "exception"),
    toJson: async (spans) => (await loadOtlp()).spansAsJson(spans, needs.source),
  });

export const transportLogExporter: RecordExporterMaker<LogRecord> = (needs) =>
  recordExporter(needs, "logs", {
    // Warnings count as errors here, so they go out without a sign-in too.
    isError: ({ severity }) => severity >= WARN,
    toJson: async (records) => (await loadOtlp()).logsAsJson(records, needs.source),
  });

export const transportMetricExporter = ({
  transport,
  source,
}: Omit<Needs, "countUnsent">): Exporter<DropCounts> => ({
  async export(counts) {
    // `true` without a send: a missing sign-in is no failure.
    if (!(await transport.signedIn())) return true;
    return transport.send("metrics", (await loadOtlp()).metricsAsJson(counts, source));
  },
});

type RecordKind<Item> = { isError(item: Item): boolean; toJson(items: Item[]): Promise<string> };

/**
 * The sign-in is asked for anew with each batch. Signed in, the whole batch goes out; otherwise
 * just its errors do. With 5 records of which 2 are errors, a successful anonymous send reports 3
 * as unsent. With no errors nothing is converted or sent, and all 5 are reported.
 */
const recordExporter = <Item>(
  { transport, countUnsent }: Needs,
  signal: Signal,
  { isError, toJson }: RecordKind<Item>,
): Exporter<Item[]> => ({
  async export(batch) {
    if (await transport.signedIn()) return transport.send(signal, await toJson(batch));
    const errors = batch.filter(isError);
    const isSent =
      errors.length === 0 || (await transport.sendAnonymous(signal, await toJson(errors)));
    // After a failure the queue counts the whole batch.
    if (isSent) countUnsent(batch.length - errors.length);
    return isSent;
  },
});
