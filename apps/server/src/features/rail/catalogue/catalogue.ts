// The organisation's skills as the rail lists them. Each read, failed or not, is kept for 30
// seconds, since the agent asks at every turn.
import { createRecent } from "@ombrelay/foundation/values/recent";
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

/** Null when the rail gives no list. */
type Listed = { skills: readonly SkillIndexEntry[]; readAt: number } | null;

export function createSkillCatalogue(config: ServerConfig) {
  /** By the digest of the entry that was used, which is stored in two places. */
  const emptyCache = () => createRecent<{ askedAt: number; listed: Promise<Listed> }>(2);
  let cache = emptyCache();

  async function readCached(entry: RailEntry): Promise<Listed> {
    const now = steadyNow();
    const key = digestOf(JSON.stringify(entry));
    const last = cache.get(key);
    if (last && now < last.askedAt + CATALOG_CACHE_TTL_MS) return last.listed;
    const readAt = Date.now();
    const listed = readIndex(config, entry).then(
      (skills) => skills && { skills, readAt },
      // While the rail is silent or out of order, its last list holds. Without it the agent's prompt
      // would change, and the model API would read the whole chat anew at the full price.
      () => last?.listed ?? null,
    );
    cache.set(key, { askedAt: now, listed });
    return listed;
  }

  return {
    /** Makes the next read ask the rail. */
    forget() {
      cache = emptyCache();
    },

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
