// The settings document in its two halves: one row for the app and one for each workspace. A
// settings file in a project's folder is neither read nor written.

import { OMBRELAY_APP_CONFIG_KEYS } from "@ombrelay/foundation/database/app-config-keys";
import { SETTINGS_TABLE } from "@ombrelay/foundation/database/tables";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import type { ServerConfig } from "../config/server-config.ts";
import { createJsonRows, type JsonRow } from "./json-rows.ts";
import { APP_RECORD_ID } from "./runtime-database.ts";

export type SettingsDocument = Record<string, unknown>;

/** Synchronously computes the next document from the current one. */
type Updater = (current: SettingsDocument) => SettingsDocument;

const keysThat = (areAppWide: boolean) => (value: SettingsDocument) =>
  Object.fromEntries(
    Object.entries(value).filter(([key]) => OMBRELAY_APP_CONFIG_KEYS.includes(key) === areAppWide),
  );
const appHalf = keysThat(true);
const folderHalf = keysThat(false);

export const splitOmbrelayConfig = (value: SettingsDocument) => ({
  app: appHalf(value),
  workspace: folderHalf(value),
});

const rows = createJsonRows(SETTINGS_TABLE);

const appRow: JsonRow<SettingsDocument> = { key: APP_RECORD_ID, fromDocument: fieldsOf };

/** Earlier versions kept app-wide keys in a folder's row too. They are stale and never returned. */
const folderRow = (workspaceId: string): JsonRow<SettingsDocument | undefined> => ({
  key: workspaceId,
  fromDocument: (document) => (document === undefined ? undefined : folderHalf(fieldsOf(document))),
});

export const readOmbrelayAppConfig = async (config: ServerConfig): Promise<SettingsDocument> =>
  appHalf(await rows.read(config, appRow));

/** `updater` gets every key in the row; only the app-wide keys of its result are written. */
export async function writeOmbrelayAppConfig(
  config: ServerConfig,
  updater: Updater,
): Promise<SettingsDocument> {
  const { value } = await rows.update(config, appRow, (stored) => appHalf(updater(stored)));
  return value;
}

export const hasOmbrelayWorkspaceConfig = async (config: ServerConfig, workspaceId: string) =>
  (await rows.readText(config, workspaceId)) !== undefined;

export async function readOmbrelayWorkspaceConfig(
  config: ServerConfig,
  workspaceId: string,
): Promise<SettingsDocument> {
  if (workspaceId === APP_RECORD_ID) return {};
  return (await rows.read(config, folderRow(workspaceId))) ?? {};
}

export async function writeOmbrelayWorkspaceConfig(
  config: ServerConfig,
  workspaceId: string,
  updater: Updater,
): Promise<SettingsDocument> {
  assertFolderRow(workspaceId);
  const { value = {} } = await rows.update(config, folderRow(workspaceId), (stored = {}) =>
    folderHalf(updater(stored)),
  );
  return value;
}

/** Gives a workspace its first document; one that has a document keeps it. */
export async function seedOmbrelayWorkspaceConfigIfEmpty(
  config: ServerConfig,
  workspaceId: string,
  seed: SettingsDocument,
): Promise<SettingsDocument> {
  assertFolderRow(workspaceId);
  const { value = {} } = await rows.update(
    config,
    folderRow(workspaceId),
    (stored) => stored ?? folderHalf(seed),
    { unlessSame: "meaning" },
  );
  return value;
}

function assertFolderRow(workspaceId: string) {
  if (workspaceId !== APP_RECORD_ID) return;
  throw new Error("app-wide ombrelay config is written through writeOmbrelayAppConfig");
}
