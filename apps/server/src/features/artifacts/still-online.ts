// Which other pages of the member's a publish leaves as they were.
import { stat } from "node:fs/promises";
import { join } from "node:path";
import { mapBounded } from "@ombrelay/foundation/async/map-bounded";
import { pathOnDisk } from "@ombrelay/foundation/files/look-up";
import { findProjectOfFolder } from "@ombrelay/foundation/workspaces/ids";
import type { ServerConfig } from "../../core/config/server-config.ts";
import { isProject } from "../../core/config/workspace-info.ts";
import {
  canonicalRelativePath,
  isPublishedElsewhere,
  linkOfOtherMember,
  publishedFieldsByPath,
} from "../../core/state/published-artifacts.ts";
import { listArtifacts } from "../../core/state/workspace-artifacts.ts";
import { grantedRootsAround, type RealPlace } from "./places.ts";

/** The live pages whose files are gone, newest first. One that was renamed outside the app is among them. */
export async function pagesLeftBehind(config: ServerConfig, root: string) {
  const records = [...(await publishedFieldsByPath(config, root))]
    .flatMap(([path, { fields, at }]) => (fields.published ? { path, link: fields.link, at } : []))
    .sort((a, b) => b.at - a.at);
  const places = await mapBounded(records, async (record) => ({
    ...record,
    isGone: await stat(await pathOnDisk(join(root, record.path))).then(
      () => false,
      () => true,
    ),
  }));
  return places.filter(({ isGone }) => isGone);
}

/** The link under which the path was published while its project was a folder of another one. */
async function pageFromAround(config: ServerConfig, { root, path }: RealPlace) {
  for (const folder of await grantedRootsAround(config, root)) {
    const published = await publishedFieldsByPath(config, folder);
    const fields = published.get(canonicalRelativePath(folder, path))?.fields;
    if (fields?.published) return fields.link;
  }
  return undefined;
}

/**
 * What to tell of a page's first publish. Whoever takes it for a new version doesn't know that
 * colleagues still have the former one.
 */
export async function formerPageNotes(
  config: ServerConfig,
  place: RealPlace,
  title: string,
): Promise<string[]> {
  const { root, canonical } = place;
  if (
    await isPublishedElsewhere(config, (page) => page.workspace === root && page.path === canonical)
  ) {
    return [
      "This is a new page, in the organisation that is chosen now. The same file is also published in another organisation of the member's, and wasn't changed there: tell the member, in case they meant that one. To publish it there, they first choose that organisation in Settings → Cloud account.",
    ];
  }
  const others = await linkOfOtherMember(config, { workspace: root, relativePath: canonical });
  if (others) {
    return [
      `This is a new page, with a link of its own. Another member who uses this computer published the same file at ${others}, which wasn't changed: tell the member that whoever has that link doesn't see this version, and that only the other member can publish it there.`,
    ];
  }
  const moved = await pageFromAround(config, place);
  if (moved) {
    return [
      `This is a new page, with a link of its own, since its folder has become a project of its own. What was published from the same path before is still online at ${moved}: tell the member that whoever has that link doesn't see this version.`,
    ];
  }
  const online = [...(await publishedFieldsByPath(config, root))].flatMap(([path, { fields }]) =>
    fields.published ? { path, link: fields.link } : [],
  );
  const around = online.find(({ path }) => canonical.startsWith(`${path}/`));
  if (around) {
    return [
      `This is a second page, with a link of its own. The folder ${around.path} is published at ${around.link}, which wasn't changed. To update that, publish the folder, and withdraw this page unless the member wants both.`,
    ];
  }
  // Often the page was published first, and lacked the pictures beside it.
  const within = online.filter(({ path }) => path.startsWith(canonical && `${canonical}/`));
  if (within.length > 0) {
    const pages = within.map(({ path, link }) => `${path} at ${link}`).join(", ");
    return [
      `The folder has a link of its own. Still online by themselves, as they were: ${pages}. Whoever has such a link doesn't see this version: tell the member, and withdraw what they don't want twice.`,
    ];
  }
  const project = await findProjectOfFolder(config.workspaces.filter(isProject), root);
  const listed = project ? await listArtifacts(config, project.id) : [];
  const namesakes = new Set(listed.flatMap((one) => (one.title === title ? one.path : [])));
  const former = (await pagesLeftBehind(config, root)).find(({ path }) => namesakes.has(path));
  if (!former) return [];
  return [
    `This is a new page, with a link of its own. One of the same title is still online at ${former.link}, from ${former.path}, which is no longer there. If that file was renamed, tell the member that whoever has the old link doesn't see this version.`,
  ];
}
