// The Skills list: what the engine loaded, and what the agent doesn't get and why.
import { basename, dirname, join, relative } from "node:path";
import { mapBounded } from "@ombrelay/foundation/async/map-bounded";
import { isOrLiesIn } from "@ombrelay/foundation/files/paths";
import type { Roots } from "@ombrelay/foundation/layout/folder-layout";
import type { SkillCopyRefusal } from "@ombrelay/skills/copy-scan";
import { findSkillFiles } from "@ombrelay/skills/skill-folders";
import type { ServerConfig } from "../../core/config/server-config.ts";
import type { EngineClient } from "../../core/engine-client/client.ts";
import { copiesLeftOut, shareLeftOut, sharesBuiltWithout } from "./built-shares.ts";
import type { ClashInputs } from "./clash-inputs.ts";
import { hasNoSkillName, isUneditedBundledSkill, readSkillHead } from "./heads.ts";
import { type LoadedSkill, readLoadedSkills } from "./loaded-skills.ts";
import {
  clashingPlugin,
  copiesInTheWay,
  foldSkillName,
  type InstalledSkill,
  type OrganisationNames,
  sharesGivingWay,
} from "./names.ts";
import { type ContentSkillFolders, contentSkillFolders } from "./walks.ts";

/** A row of the Skills list. `notUsed` says why the agent doesn't get the skill. */
export type EngineSkillItem = LoadedSkill & {
  notUsed?:
    | { reason: "clash"; plugin: string }
    | { reason: "own"; capability: string }
    | { reason: "link"; refused: SkillCopyRefusal }
    | { reason: "no_name" };
};

type Needs = {
  engine: Pick<EngineClient, "call">;
  config: Pick<ServerConfig, "bundledSkillsDir">;
  roots: Roots;
  /** Read in parallel with the request to the engine. */
  clash: Promise<ClashInputs>;
  /** The engine can't load what was changed, since a chat is at work there. */
  isBehind?: boolean;
};

/**
 * Returns the list, and what the engine's folder should leave out (in the form of
 * `recordSkillsLeftOut`). Null when the engine doesn't respond.
 */
export async function listEngineSkills({
  config,
  roots,
  clash,
  engine,
  isBehind = false,
}: Needs): Promise<{ items: EngineSkillItem[]; leftOut: string[] } | null> {
  const [loaded, { rail, railRead, installed, ofPlugins }] = await Promise.all([
    readLoadedSkills(engine, roots, config.bundledSkillsDir),
    clash,
  ]);
  if (!loaded) return null;
  const shares = { rail: rail.shares, installed };
  const canClash = rail.org.size > 0 || shares.rail.length > 0 || installed.length > 0;
  const own = await readContentSkills(roots, canClash);
  const { clashing = [], given = [] } = Object.groupBy(own.named, ({ name }) =>
    clashingPlugin(name, rail.org) === null ? "given" : "clashing",
  );
  const ownNames = new Set(given.map(({ name }) => foldSkillName(name)));

  // While the rail can't be read, the last rebuild's decision stands and asks for no reload.
  const copies =
    (railRead ? undefined : sharesBuiltWithout(roots)) ?? copiesLeftOut(shares, ownNames);
  const sharesLeftOut = new Set(copies.map(shareLeftOut));
  const copied = installed.filter((share) => !sharesLeftOut.has(shareLeftOut(share)));

  const items = [
    ...loadedRows(loaded, isBehind ? roots.engine.configRoot : undefined),
    ...clashRows(clashing, rail.org),
    ...overriddenShareRows(sharesGivingWay(shares, ownNames)),
    ...pluginSkillRows([...copied, ...ofPlugins], loaded),
    ...refusedLinkRows(own.refused, roots.content.skills),
    ...closedRows(own.closed, loaded),
    ...unusedOwnRows(own.outer, { loaded, clashing, isBehind }),
    ...namelessRows(own.nameless),
  ];
  const folders = clashing.map(({ path }) => relative(roots.content.skills, dirname(path)));
  return { items, leftOut: [...folders, ...sharesLeftOut] };
}

type Skill = Pick<LoadedSkill, "name" | "description" | "path">;
type Rows = EngineSkillItem[];

const WHILE_AT_WORK = "while a chat of this project is at work or waits for your answer.";

const isIn = (skills: readonly Skill[], path: string) =>
  skills.some((skill) => skill.path === path);

const unused = (
  group: LoadedSkill["group"],
  { name, description, path }: Skill,
  notUsed: EngineSkillItem["notUsed"],
): EngineSkillItem => ({ name, description, path, group, notUsed });

/** `copies` is the engine's folder, while it may hold what has no source any more. */
const loadedRows = (loaded: LoadedSkill[], copies?: string): Rows =>
  loaded.map((skill) =>
    copies !== undefined && isOrLiesIn(copies, skill.path)
      ? { ...skill, description: `It was removed. The agent keeps it ${WHILE_AT_WORK}` }
      : skill,
  );

const clashRows = (clashing: Skill[], org: OrganisationNames): Rows =>
  clashing.map((skill) => {
    const plugin = clashingPlugin(skill.name, org) ?? "";
    return unused("yours", skill, { reason: "clash", plugin });
  });

const overriddenRow = (skill: Skill & { capability: string }) =>
  unused("plugin", skill, { reason: "own", capability: skill.capability });

/** A share gets one row, with its rail entry if the rail lists it. */
function overriddenShareRows({ rail, installed }: ReturnType<typeof sharesGivingWay>): Rows {
  const onRail = new Set(rail.map(({ capability }) => capability));
  return [
    ...rail.map((share) => overriddenRow({ ...share, path: share.url })),
    ...installed
      .filter(({ capability }) => !onRail.has(capability))
      .map((share) => overriddenRow({ ...share, path: share.file })),
  ];
}

/** The plugins' skills that aren't used, since the engine has another one of that name. */
function pluginSkillRows(skills: InstalledSkill[], loaded: LoadedSkill[]): Rows {
  const preferred = loaded.filter(({ group }) => group !== "plugin");
  const inTheWay = copiesInTheWay(
    skills,
    new Set(preferred.map(({ name }) => foldSkillName(name))),
  );
  return skills.flatMap((skill): Rows => {
    const { name, file: path } = skill;
    if (inTheWay.includes(skill)) return [overriddenRow({ ...skill, path })];
    const twin = loaded.find((other) => other.name === name);
    if (!twin || isIn(loaded, path)) return [];
    const description = `The agent doesn't use it, since ${twin.path} has the same name. Remove the plugin that you need less.`;
    return [{ name, description, path, group: "plugin" }];
  });
}

const refusedLinkRows = (links: ContentSkillFolders["refused"], skills: string): Rows =>
  links.map(({ name, refused }) => {
    const link = { name, description: "", path: join(skills, name, "SKILL.md") };
    return unused("yours", link, { reason: "link", refused });
  });

/** The page has no reason word for these, so the description says what is wrong. */
const closedRows = (closed: { path: string; refusal: string }[], loaded: LoadedSkill[]): Rows =>
  closed
    .filter(({ path }) => !isIn(loaded, path))
    .map(({ path, refusal }) => ({
      name: basename(dirname(path)),
      description: refusal,
      path,
      group: "yours",
    }));

/** The member's skills that the engine hasn't loaded, for another one of that name or not yet. */
const unusedOwnRows = (
  outer: { name: string | null; path: string }[],
  { loaded, clashing, isBehind }: { loaded: LoadedSkill[]; clashing: Skill[]; isBehind: boolean },
): Rows =>
  outer.flatMap(({ name, path }): Rows => {
    if (name === null || isIn([...loaded, ...clashing], path)) return [];
    const twin = loaded.find((skill) => skill.group === "yours" && skill.name === name);
    if (!twin && !isBehind) return [];
    const description = twin
      ? `The agent doesn't use it, since ${twin.path} has the same name. Rename one of them.`
      : `The agent can't get it ${WHILE_AT_WORK}`;
    return [{ name, description, path, group: "yours" }];
  });

const namelessRows = (nameless: Omit<Skill, "name">[]): Rows =>
  nameless.map((skill) => {
    const named = { ...skill, name: basename(dirname(skill.path)) };
    return unused("yours", named, { reason: "no_name" });
  });

/**
 * The member's own skills. `named` are those whose names can clash, `outer` those that aren't another
 * one's template or example, and `closed` can't be read until the member mends it. A linked skill has its
 * path through Your content.
 */
async function readContentSkills(roots: Roots, canClash: boolean) {
  const { folders, refused } = await contentSkillFolders(roots);
  const found = await mapBounded(folders, async ({ name, source }) => {
    const folder = join(roots.content.skills, name);
    // The engine gets the shipped version of an unedited skill that the app once installed.
    const isReplaced = canClash && (await isUneditedBundledSkill(folder));
    const files = await findSkillFiles(source);
    return files.map((file) => ({ path: join(folder, relative(source, file)), isReplaced }));
  });
  const all = found.flat();
  const skills = await mapBounded(canClash ? all : outermost(all), async (skill) => ({
    ...skill,
    ...(await readSkillHead(skill.path)),
  }));
  const outer = outermost(skills);
  return {
    named: skills.flatMap(({ name, isReplaced, ...skill }) =>
      name === null || isReplaced ? [] : { name, ...skill },
    ),
    outer,
    nameless: outer.filter(hasNoSkillName),
    closed: outer.flatMap(({ path, refusal }) => (refusal ? [{ path, refusal }] : [])),
    refused,
  };
}

/** Drops the skills inside another skill's folder. */
function outermost<Found extends { path: string }>(skills: readonly Found[]): Found[] {
  const folders = new Set(skills.map(({ path }) => dirname(path)));
  return skills.filter(({ path }) => {
    let above = dirname(dirname(path));
    while (!folders.has(above) && dirname(above) !== above) above = dirname(above);
    return !folders.has(above);
  });
}

/**
 * Whether the name is taken, so that a skill can't be renamed to it. A share's name is free, since
 * the member's skill overrides the share. So is the folder name under which a nameless skill is
 * listed.
 */
export function skillNameTaken(
  items: readonly EngineSkillItem[],
  newName: string,
  { rail, installed }: ClashInputs,
): boolean {
  const shares = new Set([
    ...rail.shares.map(({ url }) => url),
    ...installed.map(({ file }) => file),
  ]);
  const taken = items
    .filter(({ path, notUsed }) => notUsed?.reason !== "no_name" && !shares.has(path))
    .map(({ name }) => foldSkillName(name));
  return taken.includes(foldSkillName(newName)) || clashingPlugin(newName, rail.org) !== null;
}
