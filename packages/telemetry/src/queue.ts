// Bounded queues, so that telemetry neither grows without limit nor blocks the code that records.

export const DEFAULT_LIMITS = {
  /** Records a queue holds. */
  maxQueue: 1000,
  /** Items one send carries. */
  batchSize: 512,
  flushIntervalMs: 1000,
  /** The time limit of one send. */
  timeoutMs: 3000,
  metricsIntervalMs: 30_000,
};

export type Limits = typeof DEFAULT_LIMITS;

/** Returns whether the receiver took the batch. */
export type Exporter<Batch> = {
  export(batch: Batch): Promise<boolean>;
  shutdown?(): Promise<void>;
};

export type BoundedQueue<Item> = ReturnType<typeof createBoundedQueue<Item>>;

type QueueNeeds<Item> = {
  limits: Pick<Limits, "maxQueue" | "batchSize" | "flushIntervalMs" | "timeoutMs">;
  exporter: Exporter<Item[]>;
  countDropped(records: number): void;
  /** The records in an item. */
  weigh?(item: Item): number;
};

export function createBoundedQueue<Item>({
  limits,
  exporter,
  countDropped,
  weigh = () => 1,
}: QueueNeeds<Item>) {
  let items: Item[] = [];
  let queued = 0;
  let sending: Promise<void> | undefined;
  const weightOf = (batch: Item[]) => batch.reduce((sum, item) => sum + weigh(item), 0);

  async function send(batch: Item[]): Promise<void> {
    if (!(await exportWithin(exporter, batch, limits.timeoutMs))) countDropped(weightOf(batch));
    sending = undefined;
    if (items.length >= limits.batchSize) flush();
  }

  /** One send at a time: a call during a send waits for that send. */
  function flush(): Promise<void> {
    if (sending || items.length === 0) return sending ?? Promise.resolve();
    const batch = items.splice(0, limits.batchSize);
    queued -= weightOf(batch);
    sending = send(batch);
    return sending;
  }

  async function forceFlush(): Promise<void> {
    while (sending || items.length > 0) await flush();
  }

  const timer = setInterval(flush, limits.flushIntervalMs).unref();

  return {
    push(item: Item): void {
      items.push(item);
      queued += weigh(item);
      // The newest stays, even when it alone is over the limit.
      while (queued > limits.maxQueue && items.length > 1) {
        const dropped = weightOf(items.splice(0, 1));
        queued -= dropped;
        countDropped(dropped);
      }
    },

    /** Settles when nothing is queued or on its way. */
    forceFlush,

    /** Drops what is queued, without counting it as dropped. */
    clear(): void {
      items = [];
      queued = 0;
    },

    async shutdown(): Promise<void> {
      clearInterval(timer);
      await forceFlush();
      await exporter.shutdown?.();
    },
  };
}

/** Whether the export succeeded in time. An exporter that throws counts as false. */
export async function exportWithin<Batch>(
  exporter: Exporter<Batch>,
  batch: Batch,
  timeoutMs: number,
): Promise<boolean> {
  let timer: NodeJS.Timeout | undefined;
  const late = new Promise<false>((resolve) => {
    timer = setTimeout(resolve, timeoutMs, false).unref();
  });
  try {
    return await Promise.race([exporter.export(batch), late]);
  } catch {
    return false;
  } finally {
    clearTimeout(timer);
  }
}
