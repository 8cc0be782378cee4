// Refuses an engine that has loaded anything from outside the app's own folders. The switches that
// isolate it from the member's own engine are partly undocumented, so it is checked at each start
// and reload.

import { readFile } from "node:fs/promises";
import { dirname } from "node:path";
import { parseJsonObject } from "@ombrelay/foundation/files/json-object";
import { isOrLiesIn } from "@ombrelay/foundation/files/paths";
import type { Roots } from "@ombrelay/foundation/layout/folder-layout";
import { messageOf } from "@ombrelay/foundation/values/errors";
import { isRecord } from "@ombrelay/foundation/values/plain-object";
import { strictRealPath } from "../../core/real-paths/real-paths.ts";
import { ombrelayExtensionsPreviewPluginPath } from "../configuration/plugin-files.ts";
import { writtenEngineConfigs } from "../configuration/written-versions.ts";
import { ownDefinitionNames } from "./definition-names.ts";
import { foreignConfigKeys, pluginFile, pluginsOf, type Settings } from "./foreign-settings.ts";
import { askWhatIsLoaded, type EngineQuestions, type LoadedByEngine } from "./loaded-by-engine.ts";

/** After an update the engine first installs its packages, which may take minutes. */
export const ENGINE_FIRST_ANSWER_WAIT_MS = 30 * 60_000;

export type EngineIsolationInput = EngineQuestions & {
  roots: Roots;
  /** The engine's configuration file as `readOurEngineConfig` has it now. */
  ourConfig: Settings;
  /** The file's path. With it, the versions written earlier are accepted too. */
  ourConfigFile?: string;
};

type Findings = { reasons: string[]; unanswered: boolean; exited: boolean };

/** Why an engine was refused. The desktop recognises the error by its name. */
export class EngineIsolationError extends Error {
  readonly reasons: readonly string[];
  /** The engine never said what it loaded; nothing foreign was found. */
  readonly unanswered: boolean;
  /** It stopped while it was asked. */
  readonly exited: boolean;

  constructor({ reasons, unanswered, exited }: Findings) {
    const why = reasons.join(" ");
    super(`The engine was not kept apart from other OpenCode settings: ${why}`);
    this.name = "EngineIsolationError";
    this.reasons = reasons;
    this.unanswered = unanswered;
    this.exited = exited;
  }
}

/** Only an engine that answered everything and named nothing foreign passes. */
export async function assertEngineIsolated(input: EngineIsolationInput): Promise<void> {
  const findings = await isolationFindings(input);
  const { reasons, unanswered } = findings;
  if (reasons.length === 0) return;
  const what = unanswered ? "the engine did not say what it loaded" : "the agent was not started";
  console.error(`[engine-isolation] ${what}: ${reasons.join(" ")}`);
  throw new EngineIsolationError(findings);
}

export const engineIsolationReasons = async (input: EngineIsolationInput): Promise<string[]> =>
  (await isolationFindings(input)).reasons;

/** Without a readable file the versions written before may still explain what the engine holds. */
export const readOurEngineConfig = async (path: string): Promise<Settings> =>
  parseJsonObject(await readFile(path, "utf8").catch(() => "")) ?? {};

async function isolationFindings(input: EngineIsolationInput): Promise<Findings> {
  const { isAlive, signal } = input;
  let loaded: LoadedByEngine;
  try {
    loaded = await askWhatIsLoaded(input);
  } catch (error) {
    signal?.throwIfAborted();
    const exited = isAlive !== undefined && !isAlive();
    const what = exited ? "stopped before it said" : "could not say";
    const why = messageOf(error);
    const reasons = [`The engine ${what} what it loaded (${why}).`];
    return { reasons, unanswered: true, exited };
  }
  return { reasons: await foreignIn(loaded, input), unanswered: false, exited: false };
}

async function foreignIn(
  { home, config, skills }: LoadedByEngine,
  { roots, ourConfig, ourConfigFile }: EngineIsolationInput,
): Promise<string[]> {
  const pluginFolder = dirname(ombrelayExtensionsPreviewPluginPath());
  // Your content may be a link to a drive that isn't connected, from which nothing was loaded.
  const ownPlaces = await Promise.all(
    [roots.machineRoot, roots.content.root, pluginFolder].map(realPathOf),
  );
  const isOwn = async (path: string) => {
    const real = await realPathOf(path);
    return real !== undefined && ownPlaces.some((place) => place && isOrLiesIn(place, real));
  };
  const reasons: string[] = [];

  const realHome = home === undefined ? undefined : await realPathOf(home);
  if (realHome === undefined || realHome !== (await realPathOf(roots.engine.home))) {
    const own = `not Plenvo's own (${roots.engine.home})`;
    reasons.push(`The engine's home is ${home ?? "unknown"}, ${own}.`);
  }

  for (const { name, location } of skills.filter(isRecord)) {
    // The engine's built-in skills have a text such as "<built-in>" there.
    if (typeof location !== "string" || location.startsWith("<")) continue;
    if (!(await isOwn(location))) reasons.push(`The skill ${name} came from ${location}.`);
  }

  const written = ourConfigFile === undefined ? [] : writtenEngineConfigs(ourConfigFile);
  const earlier = written.map(parseJsonObject).filter((version) => version !== undefined);
  const versions = [ourConfig, ...earlier];
  // The engine names a plugin that is given as a path by the file's address.
  const idOf = (plugin: string) => pluginFile(plugin) ?? plugin;
  const listed = new Set(versions.flatMap(pluginsOf).map(idOf));
  for (const plugin of pluginsOf(config)) {
    if (listed.has(idOf(plugin))) continue;
    const file = pluginFile(plugin);
    if (file !== undefined && (await isOwn(file))) continue;
    reasons.push(`The plugin ${plugin} did not come from Plenvo's own folders.`);
  }

  const fromFiles = await ownDefinitionNames(roots.engine.configRoot);
  const foreign = versions.map((version) => foreignConfigKeys(config, version, fromFiles));
  // The engine read one version, so a single version must explain all of its settings.
  if (!foreign.some((keys) => keys.length === 0)) {
    for (const key of foreign[0] ?? []) {
      reasons.push(`The setting ${key} did not come from Plenvo's own config.`);
    }
  }
  return reasons;
}

/** None for a path that can't be followed to its end, which counts as foreign. */
const realPathOf = (path: string): Promise<string | undefined> =>
  strictRealPath(path).catch(() => undefined);
