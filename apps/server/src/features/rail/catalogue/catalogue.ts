// The organisation's skills as the rail lists them. Each read, failed or not, is kept for 30
// seconds, since the agent asks at every turn.
import { firstOf } from "@ombrelay/foundation/async/first-of";
import { digestOf } from "@ombrelay/foundation/values/secrets";
import { steadyNow } from "@ombrelay/foundation/values/steady-clock";
import {
  type RailEntry,
  railAddressOf,
  railEntriesToUse,
  readRailCandidates,
} from "../../../agent/connectors/rail-address.ts";
import type { SkillIndexEntry } from "../../../core/config/rail-hooks.ts";
import type { ServerConfig } from "../../../core/config/server-config.ts";

const CATALOG_CACHE_TTL_MS = 30_000;
/** The longest wait for a new list while an earlier one is known. The agent's turn waits with it. */
const PATIENCE_MS = 1000;

type CatalogueRead =
  /** `readAt` is when the rail was asked. */
  | { ok: true; skills: readonly SkillIndexEntry[]; readAt: number }
  /** `noRail` when no entry is stored, so that nothing has failed. */
  | { ok: false; noRail?: true };

/** Null when the rail gives no list. */
type Listed = { skills: readonly SkillIndexEntry[]; readAt: number } | null;
type Kept = {
  askedAt: number;
  /** The last good list. */
  listed: Listed;
  /** Ends with the read under way, or when nobody waits for it any longer. */
  reading: Promise<void>;
};

export function createSkillCatalogue(config: ServerConfig) {
  /** By the digest of the entry that was used. */
  const cache = new Map<string, Kept>();

  /**
   * While the rail is silent or out of order, its last list holds. Without it the agent's prompt would
   * change, and the model API would read the whole chat anew at the full price.
   */
  async function readCached(entry: RailEntry): Promise<Listed> {
    const now = steadyNow();
    const key = digestOf(JSON.stringify(entry));
    const latest = cache.get(key);
    // Every renewed token makes a new key, so old reads must not pile up.
    for (const [key, { askedAt }] of cache) {
      if (askedAt + CATALOG_CACHE_TTL_MS <= now) cache.delete(key);
    }
    const kept = cache.get(key) ?? ask(entry, now, latest?.listed ?? null);
    cache.set(key, kept);
    await kept.reading;
    return kept.listed;
  }

  function ask(entry: RailEntry, askedAt: number, listed: Listed): Kept {
    const readAt = Date.now();
    const reading = readIndex(config, entry).then((skills) => {
      kept.listed = skills && { skills, readAt };
    });
    const limit = listed ? { ms: PATIENCE_MS } : {};
    const kept = { askedAt, listed, reading: firstOf(reading, limit).catch(() => {}) };
    return kept;
  }

  return {
    /** Makes the next read ask the rail. */
    forget: () => cache.clear(),

    /** Takes the first entry that works, so that a stale one doesn't hide the other. Never throws. */
    async read(): Promise<CatalogueRead> {
      const candidates = await readRailCandidates(config).catch(() => undefined);
      if (!candidates) return { ok: false };
      const { copy, record } = candidates;
      if (!copy && !record) return { ok: false, noRail: true };

      // Equal entries share one read through the cache.
      for (const entry of await railEntriesToUse(config, candidates).catch(() => [])) {
        const listed = await readCached(entry);
        if (!listed) continue;
        if (entry === record) {
          const { promoteRecordEntry } = await import("../desired/stored.ts");
          // The copy only saves a failed read; the next good read tries again.
          await promoteRecordEntry(config, candidates).catch(() => {});
        }
        return { ok: true, ...listed };
      }
      return { ok: false };
    },
  };
}

async function readIndex(config: ServerConfig, entry: RailEntry) {
  const address = railAddressOf(config, entry);
  if (!address) return null;
  const { readMcpSkillIndex } = await import("./skill-index.ts");
  return readMcpSkillIndex(address);
}
