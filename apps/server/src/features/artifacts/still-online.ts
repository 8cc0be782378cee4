// Which other pages stay online after a publish, or after a withdraw that found none.
import { join } from "node:path";
import { mapBounded } from "@ombrelay/foundation/async/map-bounded";
import { exists, pathOnDisk } from "@ombrelay/foundation/files/look-up";
import { foldersOverlap } from "@ombrelay/foundation/files/paths";
import { findProjectOfFolder } from "@ombrelay/foundation/workspaces/ids";
import type { ServerConfig } from "../../core/config/server-config.ts";
import { isProject } from "../../core/config/workspace-info.ts";
import { isOwn, onlinePages, type PublishedPage } from "../../core/state/published-artifacts.ts";
import { listArtifacts } from "../../core/state/workspace-artifacts.ts";
import type { RealPlace } from "./places.ts";

const fileOf = ({ workspace, relativePath }: PublishedPage) => join(workspace, relativePath);

/** Those of the pages whose files are gone, as after a rename outside the app. */
export async function withoutFiles(pages: PublishedPage[]): Promise<PublishedPage[]> {
  const isThere = await mapBounded(pages, async (page) => exists(await pathOnDisk(fileOf(page))));
  return pages.filter((_, at) => !isThere[at]);
}

function namedPage({ relativePath, link, isHere, isOthers }: PublishedPage): string {
  const page = `${relativePath} at ${link}`;
  if (isOthers) return `${page} (published by another member who uses this computer)`;
  return isHere ? page : `${page} (in another organisation of the member's)`;
}

/**
 * What to tell of a page's first publish. Whoever takes it for a new version doesn't know that
 * colleagues still have the former one.
 */
export async function formerPageNotes(
  config: ServerConfig,
  { root, path, canonical }: RealPlace,
  title: string,
): Promise<string[]> {
  // Its own record is that of a page which was withdrawn elsewhere.
  const online = (await onlinePages(config)).filter(
    (page) => !isOwn(page) || page.workspace !== root || page.relativePath !== canonical,
  );
  const near = online.filter((page) => foldersOverlap(fileOf(page), path));
  if (near.length > 0) {
    return [
      `This is a new page, with a link of its own. Still online, as before: ${near.map(namedPage).join(", ")}. Whoever has such a link doesn't see this version: tell the member, and withdraw what they don't want twice.`,
    ];
  }
  const project = await findProjectOfFolder(config.workspaces.filter(isProject), root);
  const listed = project ? await listArtifacts(config, project.id) : [];
  const namesakes = new Set(listed.flatMap((one) => (one.title === title ? one.path : [])));
  const alike = online.filter(
    (page) => page.workspace === root && isOwn(page) && namesakes.has(page.relativePath),
  );
  const [former] = await withoutFiles(alike);
  if (!former) return [];
  return [
    `This is a new page, with a link of its own. One of the same title is still online at ${former.link}, from ${former.relativePath}, which is no longer there. If that file was renamed, tell the member that whoever has the old link doesn't see this version.`,
  ];
}
