// Exports straight to an OTLP collector, for a service with its own endpoint and token. Also relays
// records that others serialised.

import { withoutTrailingSlashes } from "@ombrelay/foundation/values/addresses";
import type { Origin } from "./dropped-records.ts";
import { createBoundedQueue, type Limits } from "./queue.ts";
import { postJson, type RelayTransport, type Signal } from "./relay-transport.ts";

type Collector = { endpoint: string; token: string; timeoutMs: number };

export function createCollectorTransport({
  endpoint,
  token,
  timeoutMs,
}: Collector): RelayTransport {
  const base = withoutTrailingSlashes(endpoint);
  const headers = { authorization: `Bearer ${token}` };
  const send = (signal: Signal, body: string) =>
    postJson(fetch, `${base}/v1/${signal}`, { headers, body, timeoutMs });
  return { signedIn: async () => true, send, sendAnonymous: send };
}

type RelayNeeds = {
  transport: RelayTransport;
  environment: string;
  limits: Limits;
  countDropped(signal: Signal, origin: Origin, records: number): void;
};

/** Passes on OTLP bodies as they are, one at a time for each signal. */
export function createRelay({ transport, environment, limits, countDropped }: RelayNeeds) {
  const queueFor = (signal: Signal) =>
    createBoundedQueue<{ body: string; records: number }>({
      limits: { ...limits, batchSize: 1 },
      weigh: ({ records }) => records,
      countDropped: (records) => countDropped(signal, "relay", records),
      exporter: {
        export: async (items) => {
          for (const { body } of items) if (!(await transport.send(signal, body))) return false;
          return true;
        },
      },
    });
  const queues = {
    traces: queueFor("traces"),
    logs: queueFor("logs"),
    metrics: queueFor("metrics"),
  };
  const all = Object.values(queues);

  return {
    environment,

    /** A signal that is none of the three is ignored. */
    forward(signal: string, body: string, records: number): void {
      if (Object.hasOwn(queues, signal)) queues[signal as Signal].push({ body, records });
    },

    /** Counts records that the caller dropped itself. */
    discard: (signal: Signal, records: number): void => countDropped(signal, "relay", records),

    async flush(): Promise<void> {
      await Promise.all(all.map((queue) => queue.forceFlush()));
    },

    async shutdown(): Promise<void> {
      await Promise.all(all.map((queue) => queue.shutdown()));
    },
  };
}
