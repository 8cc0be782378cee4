// Installs and removes plugins, and records the organisation's state of them.
import { createJobQueue } from "@ombrelay/foundation/async/job-queue";
import type { ServerConfig } from "../../core/config/server-config.ts";
import { getPluginFileReader } from "../../core/desktop-slots/plugin-file-reader.ts";
import { ApiError } from "../../core/http/errors.ts";
import { readStoredMcpToolSettings } from "../../core/state/app-rows.ts";
import { placePlugin } from "./place.ts";
import { planInstall } from "./plan.ts";
import {
  type ImportedCloudPlugin,
  type InstallRecord,
  MEMBER_SHARES_MARKETPLACE_ID,
  pluginOf,
  readInstalledCloudPlugins,
  writeInstalledCloudPlugins,
} from "./record.ts";
import { removePluginFiles, serversOf } from "./remove-placed.ts";
import type { CloudPluginResolved, PluginState } from "./resolved.ts";
import { entryOf, sortedUnique } from "./stored-values.ts";

export type Marketplace = { id: string; name: string; updatedAt?: string };

/** Two windows may install one share at once, and one's clean-up must not hit the other's files. */
const changes = createJobQueue();

/**
 * Reads the record anew on each call, so a job in the queue sees what the jobs before it wrote.
 */
const installedEntry = async (config: ServerConfig, pluginId: string) =>
  entryOf((await readInstalledCloudPlugins(config)).plugins, pluginId);

/** Also reinstalls: `stale` is what the previous install had placed and this one removed. */
export async function installCloudPlugin(
  config: ServerConfig,
  resolved: CloudPluginResolved,
  marketplace?: Marketplace,
) {
  // Planning happens before the job enters the queue, so a slow fetch of files holds up no other
  // change. If it throws, nothing has been placed or recorded yet.
  const { plugin } = resolved;
  const installed = serversOf((await installedEntry(config, plugin.id))?.files ?? []);
  // A connector that comes back finds the tools that the member blocked under its old name.
  const known = [...installed, ...Object.keys(await readStoredMcpToolSettings(config))];
  const plan = await planInstall(resolved, getPluginFileReader(), known);
  return changes.run(async () => {
    // Read again, since another change may have finished while the plan was made. The first read
    // only served to find the names of known servers.
    const previous = await installedEntry(config, plugin.id);
    // A reinstall keeps the time of the first import. `toSorted` makes a copy, so the plan's own
    // list keeps its order.
    const fields = {
      ...plugin,
      marketplaceId: marketplace?.id,
      files: plan.entries,
      importedAt: previous?.importedAt ?? Date.now(),
      skippedObjectTypes: sortedUnique(plan.skipped.map(({ objectType }) => objectType)),
      skippedObjects: plan.skipped.toSorted((a, b) => a.path.localeCompare(b.path)),
      filesAsKept: true,
    };
    const item = pluginOf(fields, plugin.id);
    const paths = new Set(item.files.map(({ path }) => path));
    // If the previous install had a.md and b.md and this one has b.md and c.md, only a.md is
    // stale. A first install has none.
    const stale = previous?.files.filter(({ path }) => !paths.has(path)) ?? [];
    // The new files go in first, then the stale ones are removed, and the record is written last.
    // When one of the last two steps throws, `placePlugin` removes what it had newly added and
    // throws the error again.
    await placePlugin(config, { plan, previous: previous?.files ?? [] }, async () => {
      await removePluginFiles(config, plugin.id, { files: stale, kept: item.files });
      await writeInstalledCloudPlugins(config, (record) => withPlugin(record, item, marketplace));
    });
    return { item, warnings: plan.warnings, stale };
  });
}

function withPlugin(record: InstallRecord, item: ImportedCloudPlugin, from?: Marketplace) {
  // Installing a plugin lifts an earlier dismissal of it.
  const next: InstallRecord = {
    ...record,
    plugins: { ...record.plugins, [item.pluginId]: item },
    dismissedPluginIds: record.dismissedPluginIds.filter((id) => id !== item.pluginId),
  };
  if (!from) return next;
  const known = entryOf(record.marketplaces, from.id);
  // An update without a date keeps the date already known, and the marketplace keeps the time when
  // it was first recorded. With p1 listed, installing p2 gives p1 and p2.
  const marketplace = {
    marketplaceId: from.id,
    name: from.name,
    updatedAt: from.updatedAt ?? known?.updatedAt ?? null,
    pluginIds: sortedUnique([...(known?.pluginIds ?? []), item.pluginId]),
    importedAt: known?.importedAt ?? Date.now(),
  };
  return { ...next, marketplaces: { ...record.marketplaces, [from.id]: marketplace } };
}

/** Returns the removed entry. "upstream_removed" means that a share was withdrawn in the cloud. */
export const removeCloudPlugin = (
  config: ServerConfig,
  pluginId: string,
  reason: "user" | "upstream_removed",
): Promise<ImportedCloudPlugin> =>
  changes.run(async () => {
    // Looked up inside the job: of two removals of one plugin, the second finds no entry and gets
    // the 404.
    const item = await installedEntry(config, pluginId);
    if (!item) {
      const message = "Marketplace package is not installed in this workspace.";
      throw new ApiError(404, "cloud_plugin_not_installed", message);
    }
    // The files go before the entry. If their removal throws, the entry stays in the record and
    // the removal can be tried again.
    await removePluginFiles(config, pluginId, item);
    // Only a share that the member removes is remembered as dismissed. One withdrawn in the cloud
    // isn't, nor is a plugin of another marketplace.
    const isDismissed = item.marketplaceId === MEMBER_SHARES_MARKETPLACE_ID && reason === "user";
    await writeInstalledCloudPlugins(config, (record) => ({
      ...withoutPlugin(record, pluginId),
      ...(isDismissed && {
        dismissedPluginIds: sortedUnique([...record.dismissedPluginIds, pluginId]),
      }),
    }));
    return item;
  });

function withoutPlugin(record: InstallRecord, pluginId: string): InstallRecord {
  const { [pluginId]: _removed, ...plugins } = record.plugins;
  // A marketplace that lists no other plugin goes as well: with m1 listing p and m2 listing p and
  // q, removing p leaves m2 with q.
  const marketplaces = Object.entries(record.marketplaces).flatMap(([id, marketplace]) => {
    const pluginIds = marketplace.pluginIds.filter((listed) => listed !== pluginId);
    return pluginIds.length > 0 ? [[id, { ...marketplace, pluginIds }] as const] : [];
  });
  return { ...record, marketplaces: Object.fromEntries(marketplaces), plugins };
}

/** Returns the ids of the installed plugins whose state changed. */
export const setCloudPluginStates = (
  config: ServerConfig,
  states: ReadonlyMap<string, PluginState>,
): Promise<string[]> =>
  changes.run(async () => {
    // An entry without a state counts as active, so "active" is no change for it. Ids that aren't
    // installed are passed over. It runs twice: on a read, to see if a write is needed, and on the
    // record being written.
    const changedIn = ({ plugins }: InstallRecord) =>
      [...states].flatMap(([id, state]) => {
        const plugin = entryOf(plugins, id);
        return plugin && (plugin.state ?? "active") !== state
          ? [[id, { ...plugin, state }] as const]
          : [];
      });
    const changed = changedIn(await readInstalledCloudPlugins(config)).map(([id]) => id);
    if (changed.length === 0) return [];
    await writeInstalledCloudPlugins(config, (record) => ({
      ...record,
      plugins: { ...record.plugins, ...Object.fromEntries(changedIn(record)) },
    }));
    return changed;
  });
