// The organisation's skills as the rail lists them. Each read, failed or not, is kept for 30
// seconds, since the agent asks at every turn.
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

type CatalogueRead =
  /** `readAt` is when the rail was asked. */
  | { ok: true; skills: readonly SkillIndexEntry[]; readAt: number }
  /** `noRail` when no entry is stored, so that nothing has failed. */
  | { ok: false; noRail?: true };

type CachedRead = { readAt: number; keptSince: number; skills: Promise<SkillIndexEntry[] | null> };

export function createSkillCatalogue(config: ServerConfig) {
  /** By the digest of the entry that was used. */
  const cache = new Map<string, CachedRead>();

  function readCached(entry: RailEntry): CachedRead {
    const now = steadyNow();
    // Every renewed token makes a new key, so old reads must not pile up.
    for (const [key, { keptSince }] of cache) {
      if (keptSince + CATALOG_CACHE_TTL_MS <= now) cache.delete(key);
    }
    const key = digestOf(JSON.stringify(entry));
    const read = cache.get(key) ?? {
      readAt: Date.now(),
      keptSince: now,
      skills: readIndex(config, entry).catch(() => null),
    };
    cache.set(key, read);
    return read;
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
        const { readAt, skills: reading } = readCached(entry);
        const skills = await reading;
        if (!skills) continue;
        if (entry === record) {
          const { promoteRecordEntry } = await import("../desired/stored.ts");
          // The copy only saves a failed read; the next good read tries again.
          await promoteRecordEntry(config, candidates).catch(() => {});
        }
        return { ok: true, skills, readAt };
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
