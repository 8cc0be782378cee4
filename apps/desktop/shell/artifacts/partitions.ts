// Each artifact's partition: its restrictions, the console session in its cookie jar, and its
// clearing.
import { setTimeout } from "node:timers/promises";
import { errorCodeOf, messageOf } from "@ombrelay/foundation/values/errors";
import type { Session } from "electron";
import { consoleOriginOf } from "../cloud/addresses.ts";
import { type ConsoleEntry, redeemConsoleEntry } from "./console-entry.ts";
import {
  artifactPartitionName,
  decideArtifactRequest,
  installArtifactSessionPolicy,
} from "./view-policy.ts";

const HANDOFF_RETRY_DELAY_MS = 800;
/** Outages. Every other failure is a refusal, which a second try would only repeat. */
const TRANSIENT_CODES = ["vantor_unavailable", "brivane_unavailable"];

export type PartitionNeeds = {
  partitionNamed(name: string): Session;
  getConsoleOrigin(): string | null;
  mintConsoleEntry(): Promise<ConsoleEntry>;
  wait?(ms: number): Promise<unknown>;
};

type Needs = PartitionNeeds & { onUnauthorized(id: string, url: string): void };

export function createPartitions({ wait = setTimeout, ...needs }: Needs) {
  const partitions = new Map<string, Session>();
  const mintedOrigins = new Map<string, string | null>();
  let signOuts = 0;

  function createRestrictedPartition(id: string): Session {
    const partition = needs.partitionNamed(artifactPartitionName(id));
    installArtifactSessionPolicy(partition);
    // As the headers arrive: the request for a refused image is blocked and never completes.
    partition.webRequest.onHeadersReceived(({ statusCode, url }, proceed) => {
      proceed({});
      if (statusCode === 401) needs.onUnauthorized(id, url);
    });
    partition.webRequest.onBeforeRequest(({ url }, decide) => {
      const consoleOrigins = [needs.getConsoleOrigin(), mintedOrigins.get(id) ?? null];
      decide({ cancel: decideArtifactRequest({ url, consoleOrigins }) !== "allow" });
    });
    partitions.set(id, partition);
    return partition;
  }

  async function enterOnce(id: string, signal: AbortSignal) {
    signal.throwIfAborted();
    const entry = await needs.mintConsoleEntry();
    signal.throwIfAborted();
    // Before the redeem, which has to pass the request filter too.
    mintedOrigins.set(id, consoleOriginOf(entry.origin));
    const partition = partitions.get(id) ?? createRestrictedPartition(id);
    const signOutsBefore = signOuts;
    try {
      await redeemConsoleEntry(entry, partition);
    } finally {
      // The cookie may have arrived after a sign-out cleared the partition.
      if (signOuts !== signOutsBefore) await clear(partition).catch(logUncleared);
    }
  }

  return {
    /** Signs the member in to the console, in this artifact's partition alone. */
    async enter(id: string, signal: AbortSignal) {
      try {
        await enterOnce(id, signal);
      } catch (error) {
        if (!TRANSIENT_CODES.includes(errorCodeOf(error) ?? "")) throw error;
        await wait(HANDOFF_RETRY_DELAY_MS);
        // With a new code: a redeem whose response was lost has spent the first.
        await enterOnce(id, signal);
      }
    },

    async clearAtSignOut() {
      signOuts++;
      await Promise.all([...partitions.values()].map(clear));
    },
  };
}

async function clear(partition: Session) {
  await partition.clearStorageData();
  await partition.clearCache();
}

const logUncleared = (error: unknown) =>
  console.warn(`[artifacts] clearing a view's session failed: ${messageOf(error)}`);
