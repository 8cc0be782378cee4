// The skills that aren't the member's own: the organisation's on the rail, and colleagues' shares
// on the rail and on this computer.
import { existsSync } from "node:fs";
import { join } from "node:path";
import { mapBounded } from "@ombrelay/foundation/async/map-bounded";
import type { Roots } from "@ombrelay/foundation/layout/folder-layout";
import type { ServerConfig } from "../../core/config/server-config.ts";
import { readInstalledCloudPlugins } from "../cloud-plugins/record.ts";
import { installedSkillFile } from "../cloud-plugins/record-paths.ts";
import { readSkillHead } from "./heads.ts";
import { type InstalledSkill, type RailNames, railSkillNames } from "./names.ts";

export type ClashInputs = {
  rail: RailNames;
  /** False only when there is a rail and it can't be read; `rail` is empty then. */
  railRead: boolean;
  /** Colleagues' shares on this computer. */
  installed: InstalledSkill[];
  /** The skills of the other plugins on this computer. */
  ofPlugins: InstalledSkill[];
};

/** Reads everything that decides which of several skills with one name the agent gets. */
export async function readClashInputs(config: ServerConfig, roots: Roots): Promise<ClashInputs> {
  const [{ names, read }, { shared, others }] = await Promise.all([
    readRailSkillNames(config),
    readInstalledSkills(config, roots),
  ]);
  return { rail: names, railRead: read, installed: shared, ofPlugins: others };
}

async function readRailSkillNames({ rail }: ServerConfig) {
  const catalog = (await rail?.readSkills()) ?? { ok: false, noRail: true };
  return catalog.ok
    ? { names: railSkillNames(catalog.skills), read: true }
    : { names: railSkillNames([]), read: catalog.noRail === true };
}

/** The skills of the installed plugins: those that colleagues shared, and the others. */
export async function readInstalledSkills(config: ServerConfig, { agent }: Roots) {
  if (!existsSync(join(agent.plugins, "skills"))) return { shared: [], others: [] };
  const { plugins } = await readInstalledCloudPlugins(config);
  const files = Object.values(plugins).flatMap(({ pluginId, owner, files }) =>
    files.flatMap(({ configObjectId, path }) => {
      const file = installedSkillFile(path, agent.plugins);
      const capability = `plugin:${pluginId}:${configObjectId}`;
      return file === null ? [] : [{ capability, file, isShared: owner?.kind === "member" }];
    }),
  );
  const skills = await mapBounded(files, async ({ isShared, ...skill }) => {
    const { name, description } = await readSkillHead(skill.file);
    return { isShared, skill: name === null ? [] : [{ ...skill, name, description }] };
  });
  const those = (wanted: boolean): InstalledSkill[] =>
    skills.flatMap(({ isShared, skill }) => (isShared === wanted ? skill : []));
  return { shared: those(true), others: those(false) };
}
