// The skills that aren't the member's own: the organisation's on the rail, and colleagues' shares
// on the rail and on this computer.
import { existsSync } from "node:fs";
import { join } from "node:path";
import type { Roots } from "@ombrelay/foundation/layout/folder-layout";
import type { ServerConfig } from "../../core/config/server-config.ts";
import { readInstalledCloudPlugins } from "../cloud-plugins/record.ts";
import { installedSkillFile } from "../cloud-plugins/record-paths.ts";
import { readSkillHead } from "./heads.ts";
import { type InstalledShareSkill, type RailNames, railSkillNames } from "./names.ts";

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

async function readRailSkillNames({ rail }: ServerConfig) {
  const catalog = (await rail?.readSkills()) ?? { ok: false, noRail: true };
  return catalog.ok
    ? { names: railSkillNames(catalog.skills), read: true }
    : { names: railSkillNames([]), read: catalog.noRail === true };
}

/** The skills that colleagues shared and that are installed on this computer. */
export async function readInstalledShareSkills(
  config: ServerConfig,
  { agent }: Roots,
): Promise<InstalledShareSkill[]> {
  if (!existsSync(join(agent.plugins, "skills"))) return [];
  const { plugins } = await readInstalledCloudPlugins(config);
  const shared = Object.values(plugins).filter(({ owner }) => owner?.kind === "member");
  const skills = shared.flatMap(({ pluginId, files }) =>
    files.map(async ({ configObjectId, path }) => {
      const file = installedSkillFile(path, agent.plugins);
      if (file === null) return [];
      const { name, description } = await readSkillHead(file);
      const capability = `plugin:${pluginId}:${configObjectId}`;
      return name === null ? [] : [{ capability, name, description, file }];
    }),
  );
  return (await Promise.all(skills)).flat();
}
