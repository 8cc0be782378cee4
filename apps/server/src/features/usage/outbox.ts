// The counts that wait to be sent, and their sending in batches.
import {
  isWordOf,
  USAGE_BATCH_MAX,
  USAGE_BEFORE_SIGN_IN_STEP_IDS,
  USAGE_LIST_VERSION,
  type UsageRecord,
  type UsageRole,
} from "@ombrelay/types/usage-lists";

type Count = UsageRecord & { count: number };
export type UsageBatch = { listVersion: number; role: UsageRole | null; counts: Count[] };
export type StepsBeforeSignIn = { listVersion: number; steps: string[] };

/** The usage API answered, but didn't take what was sent. */
export class UsageNotTaken extends Error {
  override readonly name = "UsageNotTaken";
  readonly status: number;
  readonly retry: boolean;

  constructor(status: number) {
    super(`tessel-api answered ${status}`);
    this.status = status;
    this.retry = status === 401 || status === 429 || status >= 500;
  }
}

const worthRetrying = (error: unknown) => !(error instanceof UsageNotTaken) || error.retry;

const USAGE_BATCH_MS = 5 * 60_000;
/** Somebody who leaves at the sign-in screen doesn't stay for the next batch. */
const BEFORE_SIGN_IN_SOON_MS = 5000;

/**
 * Asked right before something leaves the computer: renewing the access token may take long, and the
 * member may have switched counting off or signed out meanwhile.
 */
export type IsWanted = () => boolean;

export type OutboxOptions = {
  send(batch: UsageBatch, isWanted: IsWanted): Promise<void>;
  sendBeforeSignIn(steps: StepsBeforeSignIn): Promise<void>;
  batchMs?: number;
  soonMs?: number;
};

type Needs = OutboxOptions & {
  counting(): boolean;
  /** Called before counts are sent. It drops them when they are another organisation's. */
  settleAccount(): Promise<unknown>;
  logFailure(what: string, error: unknown): void;
};

export function createOutbox(needs: Needs) {
  const { counting, logFailure, batchMs = USAGE_BATCH_MS, soonMs = BEFORE_SIGN_IN_SOON_MS } = needs;
  // Dropping replaces these, so a send that fails afterwards puts its share back into the old one.
  let held = new Map<string, Count & { role: UsageRole | null }>();
  let steps = new Set<string>();
  let flushing: Promise<void> | undefined;
  let soonTimer: NodeJS.Timeout | undefined;
  const batchTimer = setInterval(flush, batchMs).unref();

  function hold(role: UsageRole | null, { kind, value, count }: Count): void {
    const key = `${role} ${kind} ${value}`;
    held.set(key, { role, kind, value, count: count + (held.get(key)?.count ?? 0) });
  }

  function sendSoon(): void {
    soonTimer ??= setTimeout(() => {
      soonTimer = undefined;
      if (flushing) sendSoon();
      else void flush();
    }, soonMs).unref();
  }

  async function sendSteps(): Promise<void> {
    const source = steps;
    const taken = [...source];
    source.clear();
    if (taken.length === 0 || !counting()) return;
    try {
      await needs.sendBeforeSignIn({ listVersion: USAGE_LIST_VERSION, steps: taken });
    } catch (error) {
      if (worthRetrying(error)) for (const step of taken) source.add(step);
      logFailure("the steps before sign-in did not arrive", error);
    }
  }

  function takeBatches(): UsageBatch[] {
    const batches: UsageBatch[] = [];
    for (const [role, entries] of Map.groupBy(held.values(), (entry) => entry.role)) {
      const counts = entries.map(({ kind, value, count }) => ({ kind, value, count }));
      while (counts.length > 0) {
        batches.push({
          listVersion: USAGE_LIST_VERSION,
          role,
          counts: counts.splice(0, USAGE_BATCH_MAX),
        });
      }
    }
    held.clear();
    return batches;
  }

  async function sendCounts(): Promise<void> {
    if (held.size === 0) return;
    await needs.settleAccount();
    const source = held;
    const batches = takeBatches();
    const isWanted = () => held === source && counting();
    for (const [index, batch] of batches.entries()) {
      if (!isWanted()) return;
      try {
        await needs.send(batch, isWanted);
      } catch (error) {
        const unsent = held === source && worthRetrying(error) ? batches.slice(index) : [];
        for (const { role, counts } of unsent) for (const count of counts) hold(role, count);
        throw error;
      }
    }
  }

  /** Never rejects. A call during a flush waits for that one. */
  function flush(): Promise<void> {
    flushing ??= sendSteps()
      .then(sendCounts)
      .catch((error: unknown) => logFailure("a batch did not arrive", error))
      .finally(() => {
        flushing = undefined;
      });
    return flushing;
  }

  return {
    add(role: UsageRole | null, { kind, value }: UsageRecord): void {
      if (!counting()) return;
      if (kind === "step" && isWordOf(USAGE_BEFORE_SIGN_IN_STEP_IDS, value)) {
        steps.add(value);
        sendSoon();
      } else {
        hold(role, { kind, value, count: 1 });
      }
    },
    dropCounts(): void {
      held = new Map();
    },
    dropSteps(): void {
      steps = new Set();
    },
    flush,
    stop(): void {
      clearInterval(batchTimer);
      clearTimeout(soonTimer);
    },
  };
}
