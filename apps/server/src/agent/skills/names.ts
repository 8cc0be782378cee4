// Resolves name clashes between skills: an organisation's skill wins over the member's own, and the
// member's own over one that a colleague shared or that a plugin brought. These rules exist only here.
import type { SkillIndexEntry } from "../../core/config/rail-hooks.ts";

/** A skill of a plugin that is installed on this computer. */
export type InstalledSkill = {
  /**
   * Equal to a share's capability on the rail, even where its name is spelled differently there.
   */
  capability: string;
  name: string;
  description: string;
  /** Its SKILL.md. */
  file: string;
};

/** Folded skill names with the plugin or marketplace that has each, "" when it has no name. */
export type OrganisationNames = ReadonlyMap<string, string>;

export type RailNames = { org: OrganisationNames; shares: SkillIndexEntry[] };
export type Shares = {
  rail: readonly SkillIndexEntry[];
  installed: readonly InstalledSkill[];
};

/** Normalises a name for comparison: ignores letter case, character width and ligatures. */
export const foldSkillName = (name: string): string =>
  name.normalize("NFKC").toUpperCase().toLowerCase().normalize("NFKC");

/** The plugin whose skill has the name, possibly ""; null when the organisation has none. */
export const clashingPlugin = (name: string, org: OrganisationNames): string | null =>
  org.get(foldSkillName(name)) ?? null;

export const isShare = ({ provenance }: SkillIndexEntry) =>
  provenance?.source.kind === "member_plugin";

/** The cloud doesn't hear that the member removed a colleague's plugin, so the rail still lists it. */
export const withoutRemovedShares = (
  skills: readonly SkillIndexEntry[],
  removedPluginIds: readonly string[],
): readonly SkillIndexEntry[] =>
  skills.filter(
    (skill) =>
      !isShare(skill) ||
      !removedPluginIds.some((id) => skill.capability.startsWith(`plugin:${id}:`)),
  );

/** Splits a catalogue into the organisation's names and the colleagues' shares. */
export function railSkillNames(skills: readonly SkillIndexEntry[]): RailNames {
  const org = new Map<string, string>();
  const shares: SkillIndexEntry[] = [];
  for (const skill of skills) {
    const name = foldSkillName(skill.name);
    if (isShare(skill)) shares.push(skill);
    else if (!org.has(name)) org.set(name, pluginLabel(skill, name));
  }
  return { org, shares };
}

/**
 * A skill that was added by itself is in a plugin of the same name, which makes a useless label.
 */
function pluginLabel({ pluginName, marketplaceName }: SkillIndexEntry, name: string): string {
  return pluginName && foldSkillName(pluginName) !== name ? pluginName : (marketplaceName ?? "");
}

/**
 * The name of the member's own skill that overrides each share, by the share's capability. `ownNames`
 * are the folded names of the skills that the engine is given.
 */
export function namesGivenWayTo({ rail, installed }: Shares, ownNames: ReadonlySet<string>) {
  const named = [...rail, ...installed].filter(({ name }) => ownNames.has(foldSkillName(name)));
  return new Map(named.map(({ capability, name }) => [capability, name]));
}

/** The overridden shares: a rail entry and its installed copy go together. */
export function sharesGivingWay(shares: Shares, ownNames: ReadonlySet<string>) {
  const names = namesGivenWayTo(shares, ownNames);
  const givesWay = ({ capability }: { capability: string }) => names.has(capability);
  return { rail: shares.rail.filter(givesWay), installed: shares.installed.filter(givesWay) };
}

/** The installed shares that reach the agent through the rail, so that their copies aren't needed. */
export function sharesTheRailCarries(
  { rail, installed }: Shares,
  givingWay: readonly InstalledSkill[],
): InstalledSkill[] {
  const carried = new Set(rail.map(({ capability }) => capability));
  return installed.filter((share) => carried.has(share.capability) && !givingWay.includes(share));
}

/**
 * The installed copies that the engine could take for another skill: it loads one of each name, and
 * anyone's plugin could so replace what the member wrote or the app ships. `taken` are folded names.
 */
export const copiesInTheWay = (
  copies: readonly InstalledSkill[],
  taken: ReadonlySet<string>,
): InstalledSkill[] => copies.filter(({ name }) => taken.has(foldSkillName(name)));

/** By engine configuration folder: what its last rebuild left out. */
const leftOutOf = new Map<string, string>();

const listText = (leftOut: readonly string[]) => JSON.stringify(leftOut.toSorted());

export function recordSkillsLeftOut(engineFolder: string, leftOut: readonly string[]): void {
  leftOutOf.set(engineFolder, listText(leftOut));
}

/** Whether a rebuild would leave out something else; false for a folder that was never built. */
export function skillsLeftOutChanged(engineFolder: string, leftOut: readonly string[]): boolean {
  const built = leftOutOf.get(engineFolder);
  return built !== undefined && built !== listText(leftOut);
}
