// The folders that pages may be published from, and where a named file or folder really lies.
import { realpath, stat } from "node:fs/promises";
import { pathOnDisk } from "@ombrelay/foundation/files/look-up";
import { isOrLiesIn } from "@ombrelay/foundation/files/paths";
import { normalizeWorkspacePath } from "@ombrelay/foundation/workspaces/ids";
import { extraFoldersOf } from "../../core/added-folders/project-folders.ts";
import {
  absolutePublishPath,
  isPageName,
  onlyInsideWorkspace,
  type PublishTarget,
  resolvePublishFolder,
  resolvePublishTarget,
} from "../../core/artifacts/targets.ts";
import type { ServerConfig } from "../../core/config/server-config.ts";
import { isProject } from "../../core/config/workspace-info.ts";
import { assertAnswers, isInsideFolder, missingMessage } from "../../core/real-paths/real-paths.ts";
import { canonicalRelativePath } from "../../core/state/published-artifacts.ts";
import { artifactError, notFoundError } from "./failures.ts";

/** The named path as the disk spells it. */
export async function namedPath(path: string): Promise<string> {
  await assertAnswers(path);
  return await pathOnDisk(path);
}

export type PlaceKind = "file" | "folder";

/** The local workspaces and the projects' other folders, each as configured and by its real path. */
export async function grantedRoots({ workspaces }: ServerConfig): Promise<string[]> {
  const local = workspaces.filter(isProject);
  const own = await inBothForms(local.map(({ path }) => path));
  const others = await inBothForms(local.flatMap(extraFoldersOf));
  // A file inside a workspace keeps the key that the workspace gives it.
  return [...own, ...others.filter((other) => !own.some((root) => isInsideFolder(root, other)))];
}

/** The granted folders around this one, the nearest first: a project may lie in another one's folder. */
export const grantedRootsAround = async (config: ServerConfig, root: string): Promise<string[]> =>
  (await grantedRoots(config))
    .filter((folder) => isInsideFolder(folder, root))
    .sort((a, b) => b.length - a.length);

async function inBothForms(folders: string[]): Promise<string[]> {
  const real = await Promise.all(folders.map((folder) => normalizeWorkspacePath(folder)));
  return [...new Set([...folders, ...real])];
}

/** Whatever isn't a folder counts as a file. Of what is gone, only the name can tell. */
export async function kindAt(path: string): Promise<PlaceKind> {
  const found = await stat(absolutePublishPath({ path, directory: "" })).catch(() => undefined);
  const isFolder = found ? found.isDirectory() : !isPageName(path);
  return isFolder ? "folder" : "file";
}

/** Places an absolute path in a granted folder, by its name. Throws the refusal. */
export async function targetOf(
  config: ServerConfig,
  path: string,
  kind: PlaceKind,
): Promise<PublishTarget> {
  const resolveTarget = kind === "file" ? resolvePublishTarget : resolvePublishFolder;
  const placed = resolveTarget({ path, directory: "", roots: await grantedRoots(config) });
  if (!placed.ok) throw artifactError(400, placed.code, placed.message);
  return placed.target;
}

export type RealPlace = {
  /** As the request named it. */
  target: PublishTarget;
  /** The real paths of the file or folder, and of its granted folder. */
  path: string;
  root: string;
  /** The path that its record and its row in the Artifacts list go by. */
  canonical: string;
};

/** Follows every link. Throws when there is nothing at the path, or when a link leads outside. */
export async function realPlaceOf(
  config: ServerConfig,
  named: string,
  kind: PlaceKind,
): Promise<RealPlace> {
  const target = await targetOf(config, named, kind);
  const [path, root] = await Promise.all([realpath(target.absolute), realpath(target.root)]).catch(
    async () => {
      const missing = notFoundError(kind, target.relative);
      missing.message = await missingMessage(target.root, missing.message);
      throw missing;
    },
  );
  const holds = kind === "file" ? isInsideFolder : isOrLiesIn;
  if (!holds(root, path)) throw artifactError(400, "outside_workspace", onlyInsideWorkspace(kind));
  return { target, path, root, canonical: canonicalRelativePath(root, path) };
}
