// What a Reset deletes, and what it spares inside of that.
import { isOrLiesIn, pathKeyOf, pathRulesOf } from "@ombrelay/foundation/files/paths";
import { type Roots, resolveRoots } from "@ombrelay/foundation/layout/folder-layout";
import type { Environment } from "@ombrelay/foundation/process/environment-values";
import type { NukeManifest, NukeOptions } from "@ombrelay/types/desktop/reset";
import { BROWSER_SESSION_PARTITION } from "../browser/partition.ts";
import { realPathOf } from "./real-path.ts";

/** The web view's own storage, and the browser panel's. */
const NUKE_PARTITIONS = ["default", BROWSER_SESSION_PARTITION];
const INSTANCE_LOCK_FILES = ["lockfile", "SingletonLock", "SingletonSocket", "SingletonCookie"];

export type NukeInput = {
  platform: NodeJS.Platform;
  env: Environment;
  userDataPath: string;
  homedir: string;
};

export type NukePlan = {
  manifest: NukeManifest;
  pendingPath: string;
  /** Spared inside the deleted folders. */
  preservePaths: string[];
  /** Spared only at a start, which holds the lock while it deletes. */
  instanceLockPaths: string[];
  platform: NodeJS.Platform;
};

export function resolveNukePlan(input: NukeInput & NukeOptions): NukePlan {
  const platform =
    input.platform === "win32" || input.platform === "darwin" ? input.platform : "linux";
  const { env, userDataPath: userData, homedir: home } = input;
  const roots = resolveRoots({ platform, env, userData, home });
  const { bootstrap, desktop } = roots;
  const spareBootstrap = input.preserveBootstrap !== false;

  const candidates = [
    roots.userData,
    roots.machineRoot,
    !spareBootstrap && bootstrap.file,
    // A run on scratch data is not the installed app, whose cache this is.
    platform === "darwin" && !roots.scratchUserData && desktop.shipItCache,
  ];
  const spared = [
    spareBootstrap && bootstrap.file,
    input.deleteContent !== true && roots.content.root,
    bootstrap.pendingMarkerFile,
    desktop.logsDir,
  ];
  const { join } = pathRulesOf(platform);
  return {
    manifest: {
      deletePaths: uniquePaths(candidates, platform).filter((path) => mayDelete(path, roots)),
      bootstrapPath: bootstrap.file,
      preserveBootstrapPath: spareBootstrap ? bootstrap.file : null,
      partitions: [...NUKE_PARTITIONS],
    },
    pendingPath: bootstrap.pendingMarkerFile,
    preservePaths: uniquePaths(spared, platform),
    instanceLockPaths: INSTANCE_LOCK_FILES.map((name) => join(roots.userData, name)),
    platform,
  };
}

export const buildNukeManifest = (input: NukeInput & NukeOptions) =>
  resolveNukePlan(input).manifest;

/** The variables that move the app's folders can name anything, so each path is judged. */
function mayDelete(planned: string, { platform, home, member }: Roots): boolean {
  const { dirname } = pathRulesOf(platform);
  return [(path: string) => path, realPathOf].every((formOf) => {
    const path = pathKeyOf(formOf(planned), platform);
    return (
      dirname(path) !== path &&
      !isOrLiesIn(path, formOf(home), platform) &&
      !isOrLiesIn(path, formOf(member.dotOpencode), platform) &&
      !isOrLiesIn(formOf(member.opencodeBinDir), path, platform)
    );
  });
}

/** Normalised, each in the first of its spellings. */
function uniquePaths(paths: (string | false | null)[], platform: NodeJS.Platform): string[] {
  const given = paths.flatMap((path) => (path ? path.trim() || [] : []));
  const normal = given.map((path) => pathRulesOf(platform).normalize(path));
  const keys = normal.map((path) => pathKeyOf(path, platform));
  return normal.filter((_, at) => keys.indexOf(keys[at]!) === at);
}

/** The listed paths that the plan deletes, as the plan spells them. A list never widens a plan. */
export function pathsInPlan(listed: string[], { manifest, platform }: NukePlan): string[] {
  const planned = new Map(manifest.deletePaths.map((path) => [pathKeyOf(path, platform), path]));
  return [...new Set(listed.flatMap((path) => planned.get(pathKeyOf(path, platform)) ?? []))];
}
