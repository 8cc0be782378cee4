// The record that the engine's configuration file is rendered from. All of it goes into that file,
// so anything that the engine must not see has a row of its own (app-rows.ts).

import { APP_RUNTIME_CONFIG_ID } from "@ombrelay/foundation/database/row-keys";
import { RUNTIME_TABLE } from "@ombrelay/foundation/database/tables";
import { fieldsOf, isRecord } from "@ombrelay/foundation/values/plain-object";
import type { ServerConfig } from "../config/server-config.ts";
import { createJsonRows, type JsonRow } from "./json-rows.ts";
import { BRIVANE_PROVIDER_ID } from "./model-provider.ts";
import { assertCloudRailWritable, OMBRELAY_CLOUD_MCP_NAME } from "./rail-origin.ts";

export { APP_RUNTIME_CONFIG_ID, RUNTIME_TABLE };

export const PUBLISH_PERMISSIONS = ["allow", "ask", "deny"] as const;
export type PublishPermission = (typeof PUBLISH_PERMISSIONS)[number];

export const isPublishPermission = (value: unknown): value is PublishPermission =>
  PUBLISH_PERMISSIONS.some((permission) => permission === value);

/** The maps' entries are stored unvalidated: each reader must check them. */
export type RuntimeOpencodeConfig = {
  default_agent?: string;
  plugin?: string[];
  disabled_providers?: string[];
  mcp?: Record<string, unknown>;
  instructions?: string[];
  permission?: { external_directory?: Record<string, unknown>; publish?: PublishPermission };
  provider?: Record<string, unknown>;
};

const textsOf = (value: unknown): string[] =>
  Array.isArray(value) ? value.filter((item) => typeof item === "string") : [];

/** The fields the app knows, in the order in which they are stored. */
export function normalizeRuntimeConfig(value: unknown): RuntimeOpencodeConfig {
  const fields = fieldsOf(value);
  const { default_agent, plugin, disabled_providers, mcp, provider } = fields;
  const instructions = textsOf(fields.instructions);
  const { external_directory, publish } = fieldsOf(fields.permission);
  const permission = {
    ...(isRecord(external_directory) && { external_directory }),
    ...(isPublishPermission(publish) && { publish }),
  };
  return {
    ...(typeof default_agent === "string" && default_agent !== "" && { default_agent }),
    ...(Array.isArray(plugin) && { plugin: textsOf(plugin) }),
    ...(Array.isArray(disabled_providers) && { disabled_providers: textsOf(disabled_providers) }),
    ...(isRecord(mcp) && { mcp }),
    ...(instructions.length > 0 && { instructions }),
    ...(Object.keys(permission).length > 0 && { permission }),
    ...(isRecord(provider) && { provider }),
  };
}

/** The record's table, which it shares with the rows of app-rows.ts. */
export const runtimeRows = createJsonRows(RUNTIME_TABLE);

/** Calls the listener after each change of what the engine's configuration file is made from. */
export const onRuntimeOpencodeConfigWrite = runtimeRows.onWrite;

export type McpServersChange = {
  /** Added, switched on, or put in another one's place. */
  began: string[];
  /** Removed, switched off, or replaced. */
  ended: string[];
  removed: string[];
  /** Those under whose name another service stands now, which the member has allowed nothing yet. */
  replaced: string[];
};

/** Resolves when it is done, and must not reject. */
type McpServersListener = (config: ServerConfig, change: McpServersChange) => Promise<void>;
const mcpServersListeners = new Set<McpServersListener>();

/** Whoever makes a change waits for the listeners. Returns a function that removes this one. */
export function onMcpServersChange(listener: McpServersListener): () => void {
  mcpServersListeners.add(listener);
  return () => {
    mcpServersListeners.delete(listener);
  };
}

function mcpServersChange(
  before: RuntimeOpencodeConfig,
  after: RuntimeOpencodeConfig,
): McpServersChange {
  const stateOf = (entry: unknown) => {
    const { enabled, type, url, command } = fieldsOf(entry);
    if (entry === undefined) return "missing";
    // A renewed header or variable makes no other server.
    return enabled === false ? "off" : JSON.stringify([type, url, command]);
  };
  // A program's command changes with each of its versions.
  const serviceOf = (entry: unknown) => URL.parse(String(fieldsOf(entry)["url"]))?.host;
  const [old, current] = [runtimeMcpMap(before), runtimeMcpMap(after)];
  const names = [...new Set([old, current].flatMap(Object.keys))];
  const changed = names
    .map((name) => ({ name, was: stateOf(old[name]), is: stateOf(current[name]) }))
    .filter(({ was, is }) => was !== is);
  const runs = (state: string) => state !== "missing" && state !== "off";
  return {
    began: changed.flatMap(({ name, is }) => (runs(is) ? name : [])),
    ended: changed.flatMap(({ name, was, is }) => (runs(was) || is === "missing" ? name : [])),
    removed: changed.flatMap(({ name, is }) => (is === "missing" ? name : [])),
    replaced: names.filter(
      (name) => old[name] && current[name] && serviceOf(old[name]) !== serviceOf(current[name]),
    ),
  };
}

const recordRow: JsonRow<RuntimeOpencodeConfig> = {
  key: APP_RUNTIME_CONFIG_ID,
  fromDocument: normalizeRuntimeConfig,
};

export const readRuntimeOpencodeConfig = (config: ServerConfig) =>
  runtimeRows.read(config, recordRow);

/**
 * The only writer of the record. `updater` synchronously computes the next record from the current
 * one.
 */
export async function writeRuntimeOpencodeConfig(
  config: ServerConfig,
  updater: (current: RuntimeOpencodeConfig) => RuntimeOpencodeConfig,
): Promise<{ config: RuntimeOpencodeConfig; changed: boolean }> {
  const { before, value, changed } = await runtimeRows.update(
    config,
    recordRow,
    (current) => {
      // A copy, since an updater may change the record it is given.
      const rail = structuredClone(current.mcp?.[OMBRELAY_CLOUD_MCP_NAME]);
      const next = normalizeRuntimeConfig(updater(current));
      assertCloudRailWritable(config, rail, next.mcp?.[OMBRELAY_CLOUD_MCP_NAME]);
      return next;
    },
    { unlessSame: "text", notify: true },
  );
  const servers = mcpServersChange(before, value);
  if (Object.values(servers).some((names) => names.length > 0)) {
    await Promise.all([...mcpServersListeners].map((tell) => tell(config, servers)));
  }
  return { config: value, changed };
}

export const runtimePluginList = ({ plugin }: RuntimeOpencodeConfig) => plugin ?? [];
export const runtimeMcpMap = ({ mcp }: RuntimeOpencodeConfig) => mcp ?? {};
export const runtimeExternalDirectory = ({ permission }: RuntimeOpencodeConfig) =>
  permission?.external_directory ?? {};

export const runtimeProviderMap = ({ provider }: RuntimeOpencodeConfig) =>
  Object.fromEntries(
    Object.entries(provider ?? {}).filter((entry): entry is [string, Record<string, unknown>] =>
      isRecord(entry[1]),
    ),
  );

/** An MCP server's entry as it is stored, or null. */
export async function readRuntimeMcpConfig(config: ServerConfig, name: string): Promise<unknown> {
  const entries = runtimeMcpMap(await readRuntimeOpencodeConfig(config));
  return Object.hasOwn(entries, name) ? entries[name] : null;
}

/** Removes all providers but the app's own from a record that an earlier version wrote. */
export async function sweepForeignRuntimeProviders(config: ServerConfig) {
  const record = await readRuntimeOpencodeConfig(config);
  const removed = Object.keys(runtimeProviderMap(record)).filter(
    (id) => id !== BRIVANE_PROVIDER_ID,
  );
  if (removed.length === 0 && !record.disabled_providers?.length)
    return { changed: false, removed };
  const { changed } = await writeRuntimeOpencodeConfig(config, (current) => {
    const { disabled_providers, provider, ...rest } = current;
    const own = runtimeProviderMap(current)[BRIVANE_PROVIDER_ID];
    return own ? { ...rest, provider: { [BRIVANE_PROVIDER_ID]: own } } : rest;
  });
  return { changed, removed };
}

/** Lays a patch over the providers, where null removes one; `undefined` when none is left. */
export function mergeRuntimeProviderUpdate(
  current: unknown,
  update: unknown,
): Record<string, unknown> | undefined {
  const providers = new Map(Object.entries(fieldsOf(current)));
  for (const [id, entry] of Object.entries(fieldsOf(update))) {
    if (entry === null) providers.delete(id);
    else if (isRecord(entry)) providers.set(id, entry);
  }
  return providers.size > 0 ? Object.fromEntries(providers) : undefined;
}

/** A folder's own engine configuration with the record laid over it. */
export function mergeOpencodeConfigs(
  persisted: Record<string, unknown>,
  runtime: RuntimeOpencodeConfig,
): Record<string, unknown> {
  const permission = fieldsOf(persisted.permission);
  const providers = runtimeProviderMap(runtime);
  return {
    ...persisted,
    plugin: [...textsOf(persisted.plugin), ...runtimePluginList(runtime)],
    mcp: { ...fieldsOf(persisted.mcp), ...runtimeMcpMap(runtime) },
    permission: {
      ...permission,
      external_directory: {
        ...fieldsOf(permission.external_directory),
        ...runtimeExternalDirectory(runtime),
      },
    },
    ...(Object.keys(providers).length > 0 && {
      provider: { ...fieldsOf(persisted.provider), ...providers },
    }),
    ...(runtime.default_agent && { default_agent: runtime.default_agent }),
  };
}
