// Removes a plugin's files, MCP servers and context files from this computer.
import { stat } from "node:fs/promises";
import { dirname } from "node:path";
import { mapBounded } from "@ombrelay/foundation/async/map-bounded";
import { FILE_PREFIX } from "@ombrelay/foundation/database/install-record-paths";
import { removeEmptyFolders, removeRetrying } from "@ombrelay/foundation/files/remove-entries";
import type { ServerConfig } from "../../core/config/server-config.ts";
import { runtimeMcpMap, writeRuntimeOpencodeConfig } from "../../core/state/engine-record.ts";
import { type ImportedPluginFile, readInstalledCloudPlugins } from "./record.ts";
import {
  agentPluginsDir,
  cloudPluginMcpNameFromPath,
  resolveGlobalPluginInstallPath,
} from "./record-paths.ts";

/** Absolute paths of files and folders, names of MCP entries, and the engine's instruction files. */
export type Placed = { paths: string[]; servers: string[]; instructions: string[] };

type Files = readonly ImportedPluginFile[];

const SKILL_FOLDER = /^\.opencode\/skills\/[^/]+\/[^/]+(?=\/)/;
const skillFolderOf = (recordPath: string) => SKILL_FOLDER.exec(recordPath)?.[0];

export const serversOf = (files: Files) =>
  files.flatMap(({ objectType, path }) =>
    objectType === "mcp" ? (cloudPluginMcpNameFromPath(path) ?? []) : [],
  );

const onDisk = (files: Files) => files.filter(({ path }) => path.startsWith(FILE_PREFIX));

/** Removes recorded entries, but nothing that is the same place on this disk as a `kept` one. */
export async function removePluginFiles(
  config: ServerConfig,
  pluginId: string,
  { files, kept = [] }: { files: Files; kept?: Files },
): Promise<void> {
  if (files.length === 0) return;
  // Entries from before their names carried a namespace can belong to two plugins.
  const others = Object.values((await readInstalledCloudPlugins(config)).plugins)
    .filter((plugin) => plugin.pluginId !== pluginId)
    .flatMap((plugin) => serversOf(plugin.files));
  await removePlaced(config, {
    paths: await pathsToRemove(onDisk(files), onDisk(kept)),
    servers: serversOf(files).filter((name) => !others.includes(name)),
    instructions: onDisk(files)
      .filter(({ objectType }) => objectType === "context")
      .map(({ path }) => resolveGlobalPluginInstallPath(path)),
  });
}

/** A skill goes as a whole folder, with whatever its scripts have left there. */
async function pathsToRemove(files: Files, kept: Files): Promise<string[]> {
  // Where letter case is ignored, "Report" and "report" are one folder.
  const placeOf = (path: string) =>
    stat(resolveGlobalPluginInstallPath(path), { bigint: true }).then(
      ({ dev, ino }) => `${dev}:${ino}`,
      () => `missing:${path}`,
    );
  const keptPaths = new Set(kept.flatMap(({ path }) => [path, skillFolderOf(path) ?? path]));
  const keptPlaces = new Set(await mapBounded([...keptPaths], placeOf));
  const isKept = async (path: string) => keptPlaces.has(await placeOf(path));

  const recorded = new Set(files.map(({ path }) => path));
  const removed = await mapBounded([...recorded], async (path) => {
    const folder = skillFolderOf(path);
    // In place of its files: removing a file and its folder at once fails on Windows.
    if (folder && recorded.has(`${folder}/SKILL.md`) && !(await isKept(folder))) return folder;
    return (await isKept(path)) ? [] : path;
  });
  return [...new Set(removed.flat())].map(resolveGlobalPluginInstallPath);
}

/** What is already gone is no error. The servers go first, since they are what runs. */
export async function removePlaced(config: ServerConfig, { paths, servers, instructions }: Placed) {
  if (servers.length > 0 || instructions.length > 0) {
    await writeRuntimeOpencodeConfig(config, (record) => {
      const entries = Object.entries(runtimeMcpMap(record));
      return {
        ...record,
        mcp: Object.fromEntries(entries.filter(([name]) => !servers.includes(name))),
        instructions: record.instructions?.filter((path) => !instructions.includes(path)),
      };
    });
  }
  await mapBounded(paths, (path) => removeRetrying(path));
  const pluginsDir = agentPluginsDir();
  for (const folder of new Set(paths.map((path) => dirname(path)))) {
    await removeEmptyFolders(folder, pluginsDir);
  }
}
