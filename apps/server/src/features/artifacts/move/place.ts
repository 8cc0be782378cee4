// Writes the chosen pages of a bundle into a workspace, each in a folder of its own.
import { mkdir } from "node:fs/promises";
import { dirname, join } from "node:path";
import { mapBounded } from "@ombrelay/foundation/async/map-bounded";
import { cutAt } from "@ombrelay/foundation/values/cut";
import { messageOf } from "@ombrelay/foundation/values/errors";
import { digestOf } from "@ombrelay/foundation/values/secrets";
import type { MovePlacement } from "@ombrelay/types/move-bundle";
import { entryExists, resolveRealChildPath } from "../../../core/real-paths/real-paths.ts";
import { replaceFile } from "../../../core/real-paths/replace-file.ts";
import type { MoveBundle } from "./bundle.ts";
import type { MovePage } from "./bundle-page.ts";
import { type MoveMap, readMoveMap, writeMoveMap } from "./move-map.ts";
import { rewrittenFiles } from "./page-rewrites.ts";

/** The caller runs one placement at a time: each reads the move map and writes it back. */
export async function placeMovePages(
  { pages }: MoveBundle,
  root: string,
  sourceIds: readonly string[],
) {
  const map = await readMoveMap(root, { setsAside: true });
  const result: MovePlacement = { placed: [], failed: [] };
  for (const sourceId of new Set(sourceIds)) {
    const page = pages.find((one) => one.sourceId === sourceId);
    if (!page) continue;
    const { title, problem } = page;
    const folder = problem ? undefined : await placePage(root, page, map);
    if (folder) result.placed.push({ sourceId, title, path: join(root, folder) });
    else result.failed.push({ sourceId, title, code: problem ?? "write_failed" });
  }
  await writeMoveMap(root, map);
  return result;
}

/** Returns the page's folder and notes it in the map; undefined when a file couldn't be written. */
async function placePage(root: string, page: MovePage, { folders, written }: MoveMap) {
  // A page that was moved before goes back to its folder, and so stays the same artifact.
  const folder = folders.get(page.sourceId) ?? (await freeFolderName(root, page, folders));
  const files = rewrittenFiles(page);
  try {
    await mapBounded(files, ([path, bytes]) => writeInside(root, `${folder}/${path}`, bytes));
  } catch (error) {
    console.warn("[artifacts] could not place a moved page:", messageOf(error));
    // What the folder holds now is no edit of the member's, and must not be reported as one.
    written.delete(page.sourceId);
    return undefined;
  }
  folders.set(page.sourceId, folder);
  written.set(
    page.sourceId,
    Object.fromEntries(files.map(([path, bytes]) => [path, digestOf(bytes)])),
  );
  return folder;
}

async function freeFolderName(
  root: string,
  { title, sourceId }: MovePage,
  folders: MoveMap["folders"],
) {
  const taken = new Set(folders.values().map((name) => name.toLowerCase()));
  const plain = folderNameFor(title, sourceId);
  for (let attempt = 0; ; attempt++) {
    const marks = [`(${sourceId.slice(0, 6)})`, attempt].slice(0, attempt);
    const name = [plain, ...marks].join(" ");
    if (!taken.has(name.toLowerCase()) && !(await entryExists(join(root, name)))) return name;
  }
}

export function folderNameFor(title: string, sourceId: string): string {
  const words = title
    .replace(/[/\\:*?"<>|\x00-\x1f\x7f\s]+/g, " ")
    .trim()
    .replace(/^\.+/, "");
  return cutAt(words, 80).replace(/[. ]+$/, "") || sourceId;
}

async function writeInside(root: string, path: string, bytes: Buffer) {
  const file = await resolveRealChildPath(root, path);
  await mkdir(dirname(file), { recursive: true });
  await replaceFile(file, bytes, { mode: 0o644 });
}
