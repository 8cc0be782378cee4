/** The engine's whole configuration, as its files say it now. */
import { readdir } from "node:fs/promises";
import { isAbsolute, join } from "node:path";
import { pathToFileURL } from "node:url";
import { repositoryOf } from "../tools/paths.ts";
import { agentOfDocument, readAgents } from "./agents.ts";
import { type CommandConfig, type Config, readConfigFile } from "./config-file.ts";
import { readInstructions } from "./instructions.ts";
import { documentsIn, isMarkdown, noneIfMissing } from "./markdown.ts";
import type { Environment, Places } from "./places.ts";
import { readProviders } from "./providers.ts";
import { readSkills } from "./skills.ts";

export type Setup = Awaited<ReturnType<typeof readSetup>>;

/**
 * Reads everything anew at each call and keeps nothing between calls. The configuration file comes
 * first because the providers and instructions depend on it; the other reads run together, and one
 * failure rejects the whole setup.
 */
export async function readSetup(places: Places, environment: Environment, directory: string) {
  const written = await readConfigFile(places.configFile);
  // Without a setup folder this gives no paths, so the readers return empty lists.
  const below = (...names: string[]) =>
    places.setupFolder ? names.map((name) => join(places.setupFolder!, name)) : [];
  const [agents, commands, plugins, skills, providers, instructions] = await Promise.all([
    documentsIn(below("agent", "agents"), isMarkdown),
    documentsIn(below("command", "commands"), isMarkdown),
    pluginFilesIn(below("plugin", "plugins")),
    readSkills(places.setupFolder),
    readProviders(written, environment, places.configFile),
    readInstructions(written, places, projectFolders(directory)),
  ]);
  // A shallow copy, so that `written` stays as parsed while whole keys are replaced below. A key
  // is set only when there is something to put in it, which keeps empty ones out of the reported
  // configuration.
  const config: Config = { ...written };
  if (written.plugin || plugins.length > 0) {
    config.plugin = [...(written.plugin ?? []).map(asAddress), ...plugins];
  }
  if (agents.length > 0) {
    // Where names clash, the later entry wins whole: `agents` over `agent`, and the configuration
    // file over both. Fields of the two aren't mixed.
    const own = agents.map((document) => [document.name, agentOfDocument(document)]);
    config.agent = { ...Object.fromEntries(own), ...written.agent };
  }
  if (commands.length > 0) {
    const own = commands.map(({ name, head, body }) => [name, { ...head, template: body }]);
    config.command = { ...Object.fromEntries(own), ...written.command };
  }
  // `readAgents` gets the merged `config`, not `written`; otherwise the Markdown agents would be
  // missing.
  return {
    config,
    agents: readAgents(config, environment, places),
    commands: (config.command ?? {}) as Record<string, CommandConfig>,
    skills,
    providers,
    instructions,
  };
}

/** The session's folder and the repository around it, the outer one first. */
function projectFolders(directory: string) {
  const repository = repositoryOf(directory);
  // A session in the repository's top folder gets that folder once, not twice.
  return repository && repository !== directory ? [repository, directory] : [directory];
}

/** A plugin given as a path is reported as the address it is loaded from. */
function asAddress(plugin: NonNullable<Config["plugin"]>[number]): typeof plugin {
  const address = (text: string) => (isAbsolute(text) ? pathToFileURL(text).href : text);
  if (typeof plugin === "string") return address(plugin);
  const [text, ...options] = plugin;
  return [address(text), ...options];
}

async function pluginFilesIn(folders: string[]) {
  const found = folders.map(async (folder) => {
    const names = await readdir(folder).catch(noneIfMissing);
    // Takes endings such as `.ts`, `.mjs` and `.cts`, but not `.tsx` or `.json`. Subfolders aren't
    // searched, and sorting keeps the order the same on each reading.
    const modules = names.filter((name) => /\.[cm]?[jt]s$/.test(name)).sort();
    return modules.map((name) => pathToFileURL(join(folder, name)).href);
  });
  return (await Promise.all(found)).flat();
}
