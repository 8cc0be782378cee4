// The engine's plugins that the member added: packages in the engine's record, and files.
import { access, constants } from "node:fs/promises";
import { join, relative } from "node:path";
import { mapBounded } from "@ombrelay/foundation/async/map-bounded";
import { entriesIfPresent } from "@ombrelay/foundation/files/look-up";
import { refusedAccessMessage } from "@ombrelay/foundation/files/refused-access";
import { serverRoots } from "@ombrelay/foundation/layout/folder-layout";
import type { ServerConfig } from "../../core/config/server-config.ts";
import { ApiError } from "../../core/http/errors.ts";
import {
  readRuntimeOpencodeConfig,
  runtimePluginList,
  writeRuntimeOpencodeConfig,
} from "../../core/state/engine-record.ts";
import { projectPluginsDir } from "../../core/workspaces/chat-folders.ts";

type PluginItem = {
  /** As it was written; "file://" and the path for a file. */
  spec: string;
  source: "config" | "dir.project" | "dir.global";
  scope: "project" | "global";
  /** For a file: its path, relative to the workspace's folder unless the plugin is global. */
  path?: string;
};

const LOAD_ORDER = ["config.global", "config.project", "dir.global", "dir.project"];

/** A plugin's identity: a package's name without its version, otherwise the whole spec. */
export function normalizePluginSpec(spec: string): string {
  const trimmed = spec.trim();
  if (/^(file:|git:|https?:|\/)/.test(trimmed)) return trimmed;
  const versionAt = trimmed.indexOf("@", 1); // a leading "@" starts a scope
  return versionAt < 0 ? trimmed : trimmed.slice(0, versionAt);
}

export async function listPlugins(
  config: ServerConfig,
  workspaceRoot: string,
  includeGlobal: boolean,
): Promise<{ items: PluginItem[]; loadOrder: string[] }> {
  const specs = runtimePluginList(await readRuntimeOpencodeConfig(config));
  const names = specs.map(normalizePluginSpec);
  const packages = specs
    .filter((_, at) => names.indexOf(names[at]!) === at)
    .map((spec): PluginItem => ({ spec, source: "config", scope: "project" }));

  const ofProjects = (await pluginFilesIn(projectPluginsDir())).map(
    (file): PluginItem => ({
      spec: `file://${file}`,
      source: "dir.project",
      scope: "project",
      path: relative(workspaceRoot, file),
    }),
  );
  const { plugins } = serverRoots({ configPath: config.configPath }).member;
  const global = (includeGlobal ? await pluginFilesIn(plugins) : []).map(
    (file): PluginItem => ({
      spec: `file://${file}`,
      source: "dir.global",
      scope: "global",
      path: file,
    }),
  );
  return { items: [...packages, ...ofProjects, ...global], loadOrder: LOAD_ORDER };
}

export const hasPlugins = async (config: ServerConfig): Promise<boolean> =>
  (await listPlugins(config, "", false)).items.length > 0;

/** Why the engine doesn't get them, by package name or file. */
export async function pluginsLeftOut(
  { leavesOutPlugins }: ServerConfig,
  items: readonly PluginItem[],
): Promise<Record<string, string>> {
  if (!leavesOutPlugins) return closedPlugins(items);
  return Object.fromEntries(items.map(({ spec }) => [normalizePluginSpec(spec), LEFT_OUT]));
}

const LEFT_OUT =
  "The agent's engine stopped or hung with your plugins, so it runs without them. If one is to blame, remove it. Then start the app again.";

/** What opens each listed file that the engine doesn't get because it is closed to the member. */
async function closedPlugins(items: readonly PluginItem[]): Promise<Record<string, string>> {
  const files = items.filter(({ source }) => source === "dir.project");
  const closed = await mapBounded(files, async ({ spec }) => {
    const refusal = await access(spec.slice("file://".length), constants.R_OK).catch(
      refusedAccessMessage,
    );
    return refusal ? [[spec, refusal]] : [];
  });
  return Object.fromEntries(closed.flat());
}

const pluginFilesIn = async (folder: string) =>
  (await entriesIfPresent(folder))
    .filter((entry) => entry.isFile() && /\.[jt]s$/.test(entry.name))
    .map(({ name }) => join(folder, name));

/** Returns whether it was added: a plugin is listed once, whatever its version. */
export async function addPlugin(config: ServerConfig, spec: string): Promise<boolean> {
  if (!spec.trim()) throw new ApiError(400, "invalid_plugin_spec", "Plugin spec is required");
  const isNew = (listed: string) => normalizePluginSpec(listed) !== normalizePluginSpec(spec);
  return changePlugins(config, (plugins) => (plugins.every(isNew) ? [...plugins, spec] : plugins));
}

/** Returns whether the plugin was listed. */
export async function removePlugin(config: ServerConfig, name: string): Promise<boolean> {
  const isOther = (listed: string) => normalizePluginSpec(listed) !== normalizePluginSpec(name);
  return changePlugins(config, (plugins) => plugins.filter(isOther));
}

async function changePlugins(config: ServerConfig, change: (plugins: string[]) => string[]) {
  let isChanged = false;
  await writeRuntimeOpencodeConfig(config, (record) => {
    const before = runtimePluginList(record);
    const plugin = change(before);
    isChanged = plugin.length !== before.length;
    return isChanged ? { ...record, plugin } : record;
  });
  return isChanged;
}
