// Which shares each engine configuration folder was last built with. The catalogue and the relay
// need this at every turn, so it is kept in memory. A folder that this server didn't build has no
// record.
import type { Roots } from "@ombrelay/foundation/layout/folder-layout";
import type { SkillIndexEntry } from "../../core/config/rail-hooks.ts";
import {
  type InstalledSkill,
  namesGivenWayTo,
  railSkillNames,
  type Shares,
  sharesGivingWay,
  sharesTheRailCarries,
} from "./names.ts";

type BuiltShares = Shares & {
  /** The folded names of the member's own skills that the folder received. */
  own: ReadonlySet<string>;
  /** The capabilities of the installed shares whose copy the folder received. */
  copied: ReadonlySet<string>;
};

const sharesBuilt = new Map<string, BuiltShares>();

const builtOf = ({ engine }: Pick<Roots, "engine">) => sharesBuilt.get(engine.configRoot);

/** Called by the rebuild once its folder is in place. `leftOut` is a subset of `installed`. */
export function recordSharesBuilt(
  engineFolder: string,
  {
    own,
    installed,
    rail,
    leftOut,
  }: Shares & { own: ReadonlySet<string>; leftOut: readonly InstalledSkill[] },
): void {
  const copied = installed.filter((share) => !leftOut.includes(share));
  const capabilities = new Set(copied.map(({ capability }) => capability));
  sharesBuilt.set(engineFolder, { own, installed, rail, copied: capabilities });
}

/** The installed shares whose copy the engine's folder is built without. */
export function copiesLeftOut(shares: Shares, ownNames: ReadonlySet<string>) {
  const { installed } = sharesGivingWay(shares, ownNames);
  return [...installed, ...sharesTheRailCarries(shares, installed)];
}

/** A share's entry in the list of what a rebuild left out. */
export const shareLeftOut = ({ capability }: InstalledSkill): string => `share:${capability}`;

/** The shares the folder was built without; none without a record. */
export const sharesBuiltWithout = (roots: Roots): InstalledSkill[] | undefined => {
  const built = builtOf(roots);
  return built?.installed.filter(({ capability }) => !built.copied.has(capability));
};

/**
 * The catalogue without the shares that are overridden or that the agent has as copies. Also
 * records the catalogue's current shares.
 */
export function skillsTheAgentIsOffered(
  roots: Roots,
  skills: readonly SkillIndexEntry[],
): readonly SkillIndexEntry[] {
  const before = builtOf(roots);
  if (!before) return skills;
  const built = { ...before, rail: railSkillNames(skills).shares };
  sharesBuilt.set(roots.engine.configRoot, built);
  const givingWay = namesGivenWayTo(built, built.own);
  return skills.filter(
    ({ capability }) => !givingWay.has(capability) && !built.copied.has(capability),
  );
}

/** Whether a rebuild would copy other shares, now that the rail lists these skills. */
export function railChangesWhatIsCopied(roots: Roots, skills: readonly SkillIndexEntry[]): boolean {
  const built = builtOf(roots);
  if (!built) return false;
  const { installed, own, copied } = built;
  const leftOut = copiesLeftOut({ rail: railSkillNames(skills).shares, installed }, own);
  return installed.some((share) => copied.has(share.capability) === leftOut.includes(share));
}

/** The name of the member's own skill that overrides the share; null when there is none. */
export function shareGivingWay(roots: Roots, capability: string): string | null {
  const built = builtOf(roots);
  return (built && namesGivenWayTo(built, built.own).get(capability)) ?? null;
}

/** The installed share of a capability, and whether the engine's folder holds its copy. */
export function shareAsBuilt(roots: Roots, capability: string) {
  const built = builtOf(roots);
  const share = built?.installed.find((installed) => installed.capability === capability);
  return built && share && { share, copied: built.copied.has(capability) };
}
