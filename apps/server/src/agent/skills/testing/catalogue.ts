// Skills that aren't the member's own, as the rail lists them and as they are installed here.
import type { RailHooks, SkillIndexEntry } from "../../../core/config/rail-hooks.ts";
import type { ServerConfig } from "../../../core/config/server-config.ts";
import type { InstalledSkill } from "../names.ts";

export const skillOnRail = (
  name: string,
  rest: Partial<SkillIndexEntry> = {},
): SkillIndexEntry => ({
  name,
  type: "skill-md",
  description: "",
  url: `skill://${name}`,
  capability: `skill:${name}`,
  ...rest,
});

/** A colleague's share. Its copy on this computer has the same capability. */
export const shareOnRail = (name: string, capability = `plugin:p:${name}`): SkillIndexEntry =>
  skillOnRail(name, {
    capability,
    provenance: { source: { kind: "member_plugin" }, trust: "untrusted" },
  });

export const installedShare = (name: string, capability = `plugin:p:${name}`): InstalledSkill => ({
  capability,
  name,
  description: "",
  file: `/plugins/${name}/SKILL.md`,
});

/** Gives the server a rail that only lists skills. */
export function offerSkills(config: ServerConfig, readSkills: RailHooks["readSkills"]): void {
  config.rail = { readSkills } as RailHooks;
}
