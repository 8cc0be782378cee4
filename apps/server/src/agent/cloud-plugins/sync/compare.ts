// Compares what the organisation offers with what is installed. Nothing here reads or writes.
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import type { SettingsDocument } from "../../../core/state/settings-documents.ts";
import type { ImportedCloudPlugin, InstallRecord } from "../record.ts";
import { entryOf, mapOf, textOrNull } from "../stored-values.ts";
import type { ResourceSnapshot } from "./snapshot.ts";
import {
  type CloudResourceChange,
  type DesktopCloudSyncState,
  readDesktopCloudSyncState,
} from "./state.ts";

/**
 * Pairs the last-change time recorded for each installed provider, marketplace, plugin and plugin
 * file with the one in the cloud's snapshot, and reports the pairs that differ.
 * syncDesktopCloudResources gathers the pairs from pairsOf, lets changeOf judge them, and folds
 * the result into the stored state, which keeps one entry per organization and member. Since pairs
 * start from what is installed, an offer that isn't installed here produces no change.
 */
type Offered = ResourceSnapshot["resources"];
type Resource = Pick<CloudResourceChange, "id" | "resourceKind" | "marketplaceId" | "pluginId">;
/** An installed resource with the texts of its last change, here and in the cloud. */
type Pair = Resource & { installed: string | null; offered: string | undefined };

type Sync = {
  /** The app-wide settings, which hold the earlier state and the providers' baselines. */
  settings: SettingsDocument;
  record: Pick<InstallRecord, "marketplaces" | "plugins">;
  snapshot: ResourceSnapshot;
  now?: number;
};

/** Returns the changes that this comparison found, and the state to store. */
export function syncDesktopCloudResources({ settings, record, snapshot, now = Date.now() }: Sync) {
  const { organizationId, orgMemberId, teamIds, resources } = snapshot;
  const changes = pairsOf(settings, record, resources).flatMap((pair) => changeOf(pair, now) ?? []);
  // Switching organization or member selects another entry, and the others are carried over
  // unchanged in `state`.
  const contextKey = `${organizationId}::${orgMemberId}`;
  const { entries } = readDesktopCloudSyncState(settings);
  // A new change takes the place of an earlier one with the same key: with A and B pending and a
  // fresh change for B, the list becomes A, then the fresh B.
  const renewed = new Set(changes.map(changeKey));
  const earlier = entryOf(entries, contextKey)?.pendingChanges ?? [];
  const entry = {
    contextKey,
    fetchedAt: now,
    organizationId,
    orgMemberId,
    pendingChanges: [...earlier.filter((change) => !renewed.has(changeKey(change))), ...changes],
    snapshot,
    teamIds,
  };
  const state: DesktopCloudSyncState = {
    entries: { ...entries, [contextKey]: entry },
    updatedAt: now,
    version: 1,
  };
  return { changes, state };
}

/**
 * Undefined parts join as empty text but keep their separators, so provider x gives
 * `llmProvider::::::x`, and one item id in two plugins gives two keys.
 */
const changeKey = ({ resourceKind, marketplaceId, pluginId, id }: Resource) =>
  [resourceKind, marketplaceId, pluginId, id].join("::");

function pairsOf(settings: SettingsDocument, record: Sync["record"], offer: Offered): Pair[] {
  const baselines = fieldsOf(settings.cloudImports).providers;
  // A provider without a readable time stays in the map as null, since mapOf drops just undefined;
  // changeOf then calls it new if it is offered.
  const providers = mapOf(baselines, "cloudProviderId", ({ updatedAt }) => textOrNull(updatedAt));
  return [
    ...Object.entries(providers).map(([id, installed]): Pair => {
      const offered = entryOf(offer.llmProviders, id);
      return { id, resourceKind: "llmProvider", installed, offered };
    }),
    ...Object.entries(record.marketplaces).map(([id, { updatedAt }]): Pair => {
      const offered = entryOf(offer.marketplaces, id)?.lastUpdatedAt;
      return { id, resourceKind: "marketplace", installed: updatedAt, offered };
    }),
    ...Object.values(record.plugins).flatMap((plugin) => pluginPairs(plugin, offer)),
  ];
}

function pluginPairs(plugin: ImportedCloudPlugin, offer: Offered): Pair[] {
  const { pluginId, updatedAt: installed } = plugin;
  const remote = findRemotePlugin(plugin, offer);
  const marketplaceId = remote?.marketplaceId ?? plugin.marketplaceId ?? undefined;
  const items = plugin.files.map(({ configObjectId: id, updatedAt: installed }): Pair => {
    // If the plugin is no longer offered, this is undefined for its files too, so they are
    // reported as removed along with it.
    const offered = remote?.configItems.find((item) => item.configItemId === id)?.lastUpdatedAt;
    return { id, resourceKind: "configItem", marketplaceId, pluginId, installed, offered };
  });
  const offered = remote?.lastUpdatedAt;
  return [{ id: pluginId, resourceKind: "plugin", marketplaceId, installed, offered }, ...items];
}

/** Prefers the marketplace that the plugin was installed from. */
function findRemotePlugin(plugin: ImportedCloudPlugin, { marketplaces }: Offered) {
  const found = Object.entries(marketplaces).flatMap(([marketplaceId, { plugins }]) => {
    const remote = plugins.find(({ pluginId }) => pluginId === plugin.pluginId);
    return remote ? [{ ...remote, marketplaceId }] : [];
  });
  // With the plugin in marketplaces A and B and B recorded, B's times count; if neither is the
  // recorded one, the first found does.
  return found.find(({ marketplaceId }) => marketplaceId === plugin.marketplaceId) ?? found[0];
}

/** The times are compared as texts, never as dates. */
function changeOf(pair: Pair, queuedAt: number): CloudResourceChange | undefined {
  const { installed, offered, ...resource } = pair;
  // Any difference counts, even where the cloud's time is the older one. `offered` is tested first
  // below, so a null `installed` that is no longer offered is "removed", not "new".
  if (installed === offered) return undefined;
  return {
    ...resource,
    kind: offered === undefined ? "removed" : installed === null ? "new" : "modified",
    previousLastUpdatedAt: installed,
    nextLastUpdatedAt: offered ?? null,
    queuedAt,
  };
}
