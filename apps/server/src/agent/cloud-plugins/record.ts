// The install record: which plugins are installed on this computer, and what each one put where.
// There is one for the whole app.

import { INSTALL_RECORD_TABLE } from "@ombrelay/foundation/database/tables";
import { jsonIn } from "@ombrelay/foundation/values/json-text";
import { fieldsOf, isRecord } from "@ombrelay/foundation/values/plain-object";
import { digestOf } from "@ombrelay/foundation/values/secrets";
import { nonBlank } from "@ombrelay/foundation/values/texts";
import type { ServerConfig } from "../../core/config/server-config.ts";
import { createJsonRows, type JsonRow } from "../../core/state/json-rows.ts";
import { APP_RECORD_ID } from "../../core/state/runtime-database.ts";
import { type PluginStanding, standingOf } from "./resolved.ts";
import {
  listOf,
  mapOf,
  numberOf,
  sortedUnique,
  textOrNull,
  trimmedTexts,
} from "./stored-values.ts";

/** The marketplace of colleagues' shares. The window installs its plugins without being asked. */
export const MEMBER_SHARES_MARKETPLACE_ID = "member-shares";

export type ImportedPluginFile = {
  configObjectId: string;
  versionId: string | null;
  objectType: string;
  title: string;
  /** A record path; see record-paths.ts. */
  path: string;
  updatedAt: string | null;
  /** Of a server's entry as the plugin brought it, which the member may have changed since. */
  serverDigests?: unknown;
};

/** A part of a share that waits for the member's confirmation. */
export type SkippedObject = { objectType: string; path: string };

export type ImportedCloudPlugin = PluginStanding & {
  pluginId: string;
  marketplaceId: string | null;
  name: string;
  description: string | null;
  updatedAt: string | null;
  files: ImportedPluginFile[];
  /** When it was first installed. */
  importedAt: number | null;
  skippedObjectTypes?: string[];
  skippedObjects?: SkippedObject[];
  /** Absent for older installs, which didn't write a skill's other files byte for byte. */
  filesAsKept?: true;
};

export type ImportedMarketplace = {
  marketplaceId: string;
  name: string;
  updatedAt: string | null;
  pluginIds: string[];
  importedAt: number | null;
};

export type InstallRecord = {
  // These two are only carried through.
  skills: Record<string, unknown>;
  providers: Record<string, unknown>;
  marketplaces: Record<string, ImportedMarketplace>;
  plugins: Record<string, ImportedCloudPlugin>;
  /** The shares that the member removed, which the window must not install again by itself. */
  dismissedPluginIds: string[];
};

const rows = createJsonRows(INSTALL_RECORD_TABLE);
const recordRow: JsonRow<InstallRecord> = { key: APP_RECORD_ID, fromDocument: readCloudImports };

export const readInstalledCloudPlugins = (config: ServerConfig): Promise<InstallRecord> =>
  rows.read(config, recordRow);

/** `updater` must build on the record it is given, since other writes happen meanwhile. */
export async function writeInstalledCloudPlugins(
  config: ServerConfig,
  updater: (current: InstallRecord) => InstallRecord,
): Promise<InstallRecord> {
  await keepUnreadableRecord(config);
  return (await rows.update(config, recordRow, updater)).value;
}

/** A damaged record is the only trace of what was installed, so a write must not destroy it. */
async function keepUnreadableRecord(config: ServerConfig) {
  const text = await rows.readText(config, APP_RECORD_ID);
  if (text === undefined || isRecord(jsonIn(text))) return;
  const key = `${APP_RECORD_ID}.unreadable-${digestOf(text).slice(0, 8)}`;
  await rows.update<unknown>(config, { key, fromDocument: fieldsOf }, () => ({ text }));
  console.warn(`[cloud-plugins] the install record can't be read; its text is kept as ${key}`);
}

function readCloudImports(document: unknown): InstallRecord {
  const fields = fieldsOf(document);
  return {
    skills: fieldsOf(fields.skills),
    providers: fieldsOf(fields.providers),
    marketplaces: mapOf(fields.marketplaces, "marketplaceId", marketplaceOf),
    plugins: mapOf(fields.plugins, "pluginId", pluginOf),
    dismissedPluginIds: sortedUnique(trimmedTexts(fields.dismissedPluginIds)),
  };
}

const marketplaceOf = (fields: Record<string, unknown>, id: string): ImportedMarketplace => ({
  marketplaceId: id,
  name: nonBlank(fields.name) ?? id,
  updatedAt: textOrNull(fields.updatedAt),
  pluginIds: trimmedTexts(fields.pluginIds),
  importedAt: numberOf(fields.importedAt) ?? null,
});

/** Normalises an entry, also before it is written, so that it reads back the same. */
export function pluginOf(fields: Record<string, unknown>, id: string): ImportedCloudPlugin {
  const { confirmation, executableContentId, ...ownerAndState } = standingOf(fields);
  const skippedObjectTypes = trimmedTexts(fields.skippedObjectTypes);
  const skippedObjects = listOf(fields.skippedObjects, typeAndPathOf);
  return {
    pluginId: id,
    marketplaceId: textOrNull(fields.marketplaceId),
    name: nonBlank(fields.name) ?? id,
    description: textOrNull(fields.description),
    updatedAt: textOrNull(fields.updatedAt),
    files: listOf(fields.files, fileOf),
    importedAt: numberOf(fields.importedAt) ?? null,
    ...ownerAndState,
    ...(skippedObjectTypes.length > 0 && { skippedObjectTypes }),
    ...(skippedObjects.length > 0 && { skippedObjects }),
    ...(confirmation && { confirmation }),
    ...(executableContentId && { executableContentId }),
    ...(fields.filesAsKept === true && { filesAsKept: true }),
  };
}

function typeAndPathOf(fields: Record<string, unknown>): SkippedObject | undefined {
  const [objectType, path] = [nonBlank(fields.objectType), nonBlank(fields.path)];
  return objectType && path ? { objectType, path } : undefined;
}

function fileOf(fields: Record<string, unknown>): ImportedPluginFile | undefined {
  const configObjectId = nonBlank(fields.configObjectId);
  const place = typeAndPathOf(fields);
  if (!configObjectId || !place) return undefined;
  const { serverDigests } = fields;
  return {
    configObjectId,
    versionId: textOrNull(fields.versionId),
    objectType: place.objectType,
    title: nonBlank(fields.title) ?? configObjectId,
    path: place.path,
    updatedAt: textOrNull(fields.updatedAt),
    ...(isRecord(serverDigests) && { serverDigests }),
  };
}
