// The agents and commands that the files of the engine's configuration folder define. Another project's
// reload may rebuild that folder while an engine that has read it is still asked what it loaded, so the
// names of earlier builds count too. They are remembered like the configuration file's versions.
import { readdir } from "node:fs/promises";
import { join, relative, sep } from "node:path";
import {
  noteWrittenEngineConfig,
  writtenEngineConfigs,
} from "../configuration/written-versions.ts";

type Names = { agent: string[]; command: string[] };

/** Call this before `built` takes the place of `configRoot`, since the engine may read it at once. */
export async function noteDefinitionNames(configRoot: string, built: string): Promise<void> {
  noteWrittenEngineConfig(configRoot, JSON.stringify(await definitionsIn(built)));
}

/** The names in the folder as it is now, and in every build of it that an engine may have read. */
export async function ownDefinitionNames(configRoot: string) {
  const earlier = writtenEngineConfigs(configRoot).map((text): Names => JSON.parse(text));
  const builds = [await definitionsIn(configRoot), ...earlier];
  return {
    agent: new Set(builds.flatMap(({ agent }) => agent)),
    command: new Set(builds.flatMap(({ command }) => command)),
  };
}

const definitionsIn = async (root: string): Promise<Names> => ({
  agent: await namesIn(root, ["agent", "agents"]),
  command: await namesIn(root, ["command", "commands"]),
});

/** Each Markdown file defines one, named by its path without ".md". */
async function namesIn(root: string, folders: string[]): Promise<string[]> {
  const names = folders.map(async (name) => {
    const folder = join(root, name);
    const options = { recursive: true, withFileTypes: true } as const;
    const entries = await readdir(folder, options).catch(() => []);
    return entries
      .filter((entry) => entry.isFile() && entry.name.endsWith(".md"))
      .map((entry) => relative(folder, join(entry.parentPath, entry.name)).slice(0, -".md".length))
      .map((path) => path.split(sep).join("/"));
  });
  return (await Promise.all(names)).flat().sort();
}
