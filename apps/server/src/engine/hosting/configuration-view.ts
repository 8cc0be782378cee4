// All that the engine is given, as the settings page shows it: with its secrets masked.
import { readFile, stat } from "node:fs/promises";
import { serverRoots } from "@ombrelay/foundation/layout/folder-layout";
import { fieldsOf, isRecord } from "@ombrelay/foundation/values/plain-object";
import type { ServerConfig } from "../../core/config/server-config.ts";
import { readRuntimeOpencodeConfig } from "../../core/state/engine-record.ts";
import {
  buildOmbrelayRuntimeConfigObject,
  ombrelayRuntimeConfigFilePath,
} from "../configuration/file.ts";
import {
  buildConfigDiagnosticsStatus,
  ownConfigSources,
  refreshProviderIntegrityStatus,
} from "./config-diagnostics.ts";

type Fields = Record<string, unknown>;
/** Returns a copy without the secrets. */
type Mask = (config: Fields) => Fields;

/**
 * Keys are taken from the unmasked objects, while each configuration that is returned has been
 * through the mask. A new field that holds configuration must be masked here too.
 */
export async function describeEngineConfiguration(config: ServerConfig, mask: Mask) {
  const record = await readRuntimeOpencodeConfig(config);
  const effective = await buildOmbrelayRuntimeConfigObject(config);
  const recordKeys = runtimeConfigKeys(record);
  const runtime = mask(record);
  const effectiveRuntime = mask(effective);
  const file = await readManagedRuntimeConfigDebug(config, mask);
  // The result is stored on the config, where buildConfigDiagnosticsStatus reads it below, so this
  // has to finish first.
  await refreshProviderIntegrityStatus(config);
  return {
    runtime,
    runtimeKeys: recordKeys,
    effectiveRuntime,
    managedFilePath: file.path,
    managedFileRebuiltAt: file.rebuiltAt,
    managedFileContentRedacted: file.content,
    configDiagnostics: buildConfigDiagnosticsStatus(config),
    sources: {
      runtimeDatabase: { keys: recordKeys, config: runtime },
      injected: { keys: runtimeConfigKeys(effective), config: effectiveRuntime },
    },
    ownSources: await ownConfigSources(serverRoots({ configPath: config.configPath }), {
      recordKeys,
      orgSkillsRoot: config.orgSkillsRoot,
    }),
  };
}

/** The parts of a configuration that hold something. */
function runtimeConfigKeys(config: Fields): string[] {
  const { default_agent, plugin, disabled_providers, mcp, permission, provider } = config;
  // Of the permissions, just the folders count: { permission: { edit: "ask" } } doesn't list
  // "permission", but an entry under external_directory does.
  const folders = fieldsOf(permission)["external_directory"];
  const parts = { default_agent, plugin, disabled_providers, mcp, permission: folders, provider };
  // For example, { default_agent: "build", plugin: [], mcp: { mail: {} } } gives ["default_agent",
  // "mcp"]: the text has five index keys, the empty list has none, and parts that aren't set count
  // as empty.
  return Object.entries(parts)
    .filter(([, part]) => Object.keys(part ?? {}).length > 0) // a text has keys too
    .map(([key]) => key);
}

/** The engine's file as it is on disk. The content is null when it can't be masked reliably. */
async function readManagedRuntimeConfigDebug(config: ServerConfig, mask: Mask) {
  const path = ombrelayRuntimeConfigFilePath(config);
  try {
    const [{ mtime }, text] = await Promise.all([stat(path), readFile(path, "utf8")]);
    return {
      path,
      rebuiltAt: mtime.getTime(),
      content: redactManagedRuntimeConfigContent(text, mask),
    };
  } catch {
    // A file that can't be read has neither time nor content. One that was read but can't be
    // masked keeps its time, so the two cases can be told apart.
    return { path, rebuiltAt: null, content: null };
  }
}

function redactManagedRuntimeConfigContent(text: string, mask: Mask): string | null {
  try {
    const content: unknown = JSON.parse(text);
    // The mask takes an object, so a list or a plain value at the top gives null, as does text
    // that isn't JSON. The raw text is never returned instead.
    if (!isRecord(content)) return null;
    // The mask runs first, then the walk goes over its result. The path starts empty here, so that
    // its first part is a top-level key.
    return JSON.stringify(redactManagedRuntimeValue(mask(content), []), null, 2);
  } catch {
    return null;
  }
}

/** Also masks a token in the middle of a string, which no setting's name reveals. */
function redactManagedRuntimeValue(value: unknown, path: readonly string[]): unknown {
  if (typeof value === "string") {
    // The path ["mcp", "mail", "headers", "X-Key"] matches, and the whole value is replaced
    // whatever it looks like. Elsewhere "use Bearer abc now" becomes "use Bearer [redacted] now",
    // and the text around the token stays readable.
    const isHeader = path[0] === "mcp" && path[2] === "headers";
    return isHeader ? "[redacted]" : value.replace(/Bearer\s+\S+/g, "Bearer [redacted]");
  }
  // Items get the path of their list, without an index, so strings in a list under headers are
  // still recognised as header values.
  if (Array.isArray(value)) return value.map((item) => redactManagedRuntimeValue(item, path));
  if (!isRecord(value)) return value;
  return Object.fromEntries(
    Object.entries(value).map(([key, item]) => [
      key,
      redactManagedRuntimeValue(item, [...path, key]),
    ]),
  );
}
