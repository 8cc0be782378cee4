// The skills that a workspace's engine loaded, each traced back to the file it was copied from.
import { join, relative } from "node:path";
import { mapBounded } from "@ombrelay/foundation/async/map-bounded";
import { realPathOrSame } from "@ombrelay/foundation/files/look-up";
import { isOrLiesIn } from "@ombrelay/foundation/files/paths";
import type { Roots } from "@ombrelay/foundation/layout/folder-layout";
import { isRecord } from "@ombrelay/foundation/values/plain-object";
import { textOf } from "@ombrelay/foundation/values/texts";
import { type EngineClient, unwrapOpencodeResult } from "../../core/engine-client/client.ts";
import { entryExists } from "../../core/real-paths/real-paths.ts";

export type LoadedSkill = {
  name: string;
  description: string;
  /**
   * Where the skill is read, saved and removed. For a built-in skill of the engine, a text in "<>".
   */
  path: string;
  /** Ships with the engine or the app. */
  bundled?: true;
  group: "builtin" | "yours" | "plugin";
};

/** The loaded skills that the app's agent may use; null when the engine doesn't respond. */
export async function readLoadedSkills(
  engine: Pick<EngineClient, "call">,
  roots: Roots,
  bundledSkillsDir?: string,
): Promise<LoadedSkill[] | null> {
  const ask = async (path: string) => unwrapOpencodeResult(await engine.call("GET", path), path);
  const answers = await Promise.all([ask("/skill"), ask("/config")]).catch(() => null);
  if (!answers) return null;
  const [skills, settings] = answers;
  const rules = ["agent", "ombrelay", "permission", "skill"].reduce(
    (value: unknown, key) => (isRecord(value) ? value[key] : undefined),
    settings,
  );

  const copies = await realPathOrSame(join(roots.engine.configRoot, "skills"));
  const sourceOf = async (location: string): Promise<Pick<LoadedSkill, "path" | "group">> => {
    if (location.startsWith("<")) return { path: location, ...BUILT_IN };
    const copy = await realPathOrSame(location);
    if (!isOrLiesIn(copies, copy)) return { path: location, group: "plugin" };
    const inCopies = relative(copies, copy);
    const places = [
      { path: join(roots.content.skills, inCopies), group: "yours" as const },
      ...(bundledSkillsDir ? [{ path: join(bundledSkillsDir, inCopies), ...BUILT_IN }] : []),
      { path: join(roots.agent.plugins, "skills", inCopies), group: "plugin" as const },
    ];
    for (const place of places) if (await entryExists(place.path)) return place;
    return { path: location, group: "plugin" };
  };

  const loaded: unknown[] = Array.isArray(skills) ? skills : [];
  const rows = await mapBounded(loaded, async (skill) => {
    const { name, location, description } = isRecord(skill) ? skill : {};
    if (typeof name !== "string" || typeof location !== "string") return [];
    if (isDenied(rules, name)) return [];
    return [{ name, description: textOf(description) ?? "", ...(await sourceOf(location)) }];
  });
  return rows.flat();
}

const BUILT_IN = { bundled: true, group: "builtin" } as const;

/** The last rule whose pattern fits the name decides; "*" stands for any characters. */
function isDenied(rules: unknown, name: string): boolean {
  if (!isRecord(rules)) return false;
  const fits = (pattern: string) => {
    const escaped = pattern.replace(/[.+?^${}()|[\]\\]/g, "\\$&").replaceAll("*", ".*");
    return new RegExp(`^${escaped}$`, "s").test(name);
  };
  return Object.entries(rules).findLast(([pattern]) => fits(pattern))?.[1] === "deny";
}
