// The skills that aren't the member's own: the organisation's on the rail, and colleagues' shares
// on the rail and on this computer. Their readers are injected at the server's start; until then
// there are none.
import { existsSync } from "node:fs";
import { join } from "node:path";
import type { Roots } from "@ombrelay/foundation/layout/folder-layout";
import { perServer } from "../../core/config/per-server.ts";
import type { ServerConfig } from "../../core/config/server-config.ts";
import { readSkillHead } from "./heads.ts";
import {
  type InstalledShareSkill,
  type RailNames,
  railSkillNames,
  type SkillIndexEntry,
} from "./names.ts";

/** An entry in the record of installed plugins. */
type InstalledPlugin = {
  pluginId: string;
  owner?: { kind: string };
  files: readonly { configObjectId: string; path: string }[];
};

export type SkillSources = {
  /** The organisation's catalogue, or `noRail` when none is configured. Never throws. */
  readCatalog(
    config: ServerConfig,
  ): Promise<{ ok: true; skills: readonly SkillIndexEntry[] } | { ok: false; noRail?: boolean }>;
  readInstalledPlugins(config: ServerConfig): Promise<readonly InstalledPlugin[]>;
  /** The SKILL.md of a path in the record; null for any other file. */
  installedSkillFile(recordPath: string): string | null;
};

const sourcesOf = perServer<Partial<SkillSources>>();

/** Adds to the readers that the server already has. */
export function registerSkillSources(config: ServerConfig, sources: Partial<SkillSources>): void {
  sourcesOf.set(config, { ...sourcesOf.get(config), ...sources });
}

export type ClashInputs = {
  rail: RailNames;
  /** False only when there is a rail and it can't be read; `rail` is empty then. */
  railRead: boolean;
  installed: InstalledShareSkill[];
};

/** Reads everything that decides which of several skills with one name the agent gets. */
export async function readClashInputs(config: ServerConfig, roots: Roots): Promise<ClashInputs> {
  const [{ names, read }, installed] = await Promise.all([
    readRailSkillNames(config),
    readInstalledShareSkills(config, roots),
  ]);
  return { rail: names, railRead: read, installed };
}

export async function readRailSkillNames(config: ServerConfig) {
  const catalog = (await sourcesOf.get(config)?.readCatalog?.(config)) ?? {
    ok: false,
    noRail: true,
  };
  return catalog.ok
    ? { names: railSkillNames(catalog.skills), read: true }
    : { names: railSkillNames([]), read: catalog.noRail === true };
}

/** The skills that colleagues shared and that are installed on this computer. */
export async function readInstalledShareSkills(
  config: ServerConfig,
  roots: Roots,
): Promise<InstalledShareSkill[]> {
  const { readInstalledPlugins, installedSkillFile } = sourcesOf.get(config) ?? {};
  if (!readInstalledPlugins || !installedSkillFile) return [];
  if (!existsSync(join(roots.agent.plugins, "skills"))) return [];
  const plugins = await readInstalledPlugins(config);
  const shared = plugins.filter(({ owner }) => owner?.kind === "member");
  const skills = shared.flatMap(({ pluginId, files }) =>
    files.map(async ({ configObjectId, path }) => {
      const file = installedSkillFile(path);
      if (file === null) return [];
      const { name, description } = await readSkillHead(file);
      const capability = `plugin:${pluginId}:${configObjectId}`;
      return name === null ? [] : [{ capability, name, description, file }];
    }),
  );
  return (await Promise.all(skills)).flat();
}
