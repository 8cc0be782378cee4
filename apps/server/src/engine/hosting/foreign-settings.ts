// Compares the configuration that an engine has loaded with what the app wrote for it.
import { isAbsolute } from "node:path";
import { fileURLToPath } from "node:url";
import { isRecord } from "@ombrelay/foundation/values/plain-object";
import { sortedJson } from "@ombrelay/foundation/values/sorted-json";

export type Settings = Record<string, unknown>;

/** The engine fills these in by itself. Plugins are checked separately. */
const ENGINE_DEFAULT_KEYS: readonly string[] = ["$schema", "username", "mode", "plugin"];
/** Each entry names something that a configuration file added. */
const NAMED_MAPS: readonly string[] = ["provider", "mcp", "agent", "command"];

/** Names by "agent" and "command": those that files in the engine's own folder define. */
type NamesFromFiles = Record<string, ReadonlySet<string> | undefined>;

/** The keys of the engine's configuration that one version of the app's doesn't explain. */
export function foreignConfigKeys(
  loaded: Settings,
  version: Settings,
  fromFiles: NamesFromFiles,
): string[] {
  return Object.entries(loaded).flatMap(([key, value]) => {
    if (ENGINE_DEFAULT_KEYS.includes(key)) return [];
    const own = version[key];
    if (!NAMED_MAPS.includes(key)) {
      return own !== undefined && sortedJson(value) === sortedJson(own) ? [] : [key];
    }
    if (!isRecord(value)) return [];
    const ownEntries = isRecord(own) ? own : {};
    return Object.entries(value).flatMap(([name, entry]) => {
      if (!Object.hasOwn(ownEntries, name)) {
        return fromFiles[key]?.has(name) ? [] : [`${key}.${name}`];
      }
      const ownEntry = ownEntries[name];
      const isAgent = key === "agent" && isRecord(entry) && isRecord(ownEntry);
      const isForeign = isAgent && entry["prompt"] !== ownEntry["prompt"];
      return isForeign ? [`${key}.${name}.prompt`] : [];
    });
  });
}

/** The plugins a configuration lists: a text each, with or without options. */
export function pluginsOf({ plugin }: Settings): string[] {
  const listed: unknown[] = Array.isArray(plugin) ? plugin : [];
  return listed
    .map((entry): unknown => (Array.isArray(entry) ? entry[0] : entry))
    .filter((text) => typeof text === "string");
}

/** The file of a plugin that is given as one; none for a package. */
export function pluginFile(plugin: string): string | undefined {
  if (isAbsolute(plugin)) return plugin;
  if (!plugin.startsWith("file://")) return undefined;
  try {
    return fileURLToPath(plugin);
  } catch {
    return undefined;
  }
}
