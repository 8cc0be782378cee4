// The file at a workspace's root that says which folder each moved page went to, and what was written
// there. It is hidden, so that publishing the whole workspace leaves it out.
import { realpath, rename } from "node:fs/promises";
import { join } from "node:path";
import { MIB } from "@ombrelay/foundation/values/amounts";
import { messageOf } from "@ombrelay/foundation/values/errors";
import { jsonText } from "@ombrelay/foundation/values/json-text";
import { fieldsOf, isRecord } from "@ombrelay/foundation/values/plain-object";
import { digestOf } from "@ombrelay/foundation/values/secrets";
import { readGrantedFile, UnreadableFileError } from "../../../core/artifacts/granted-file.ts";
import { ApiError } from "../../../core/http/errors.ts";
import { resolveRealChildPath } from "../../../core/real-paths/real-paths.ts";
import { replaceFile } from "../../../core/real-paths/replace-file.ts";
import { jsonInBytes } from "./json.ts";

const MAP_FILE = ".brivane-move.json";
const READ_CEILING_BYTES = 64 * MIB;

/** Both are keyed by source id, which may be any word, "__proto__" too. */
export type MoveMap = {
  /** The name of the page's folder, directly below the root. */
  folders: Map<string, string>;
  /** The SHA-256 of each file that the last move wrote, by its path in the folder. */
  written: Map<string, Record<string, string>>;
};

/**
 * A missing map is empty. So is a broken one, which `setsAside` first renames, since the caller is
 * about to replace it. Throws for one that can't be read.
 */
export async function readMoveMap(root: string, { setsAside = false } = {}): Promise<MoveMap> {
  const empty = { folders: new Map(), written: new Map() };
  const bytes = await readInside(root, MAP_FILE).catch((cause: unknown) => {
    if (cause instanceof UnreadableFileError && cause.reason === "gone") return undefined;
    const message = `${MAP_FILE} in the project's folder, which lists the pages moved before, can't be read: ${messageOf(cause)}.`;
    throw new ApiError(409, "move_map_unreadable", message, undefined, { cause });
  });
  if (!bytes) return empty;
  const map = mapOf(jsonInBytes(bytes));
  if (!map && setsAside)
    await rename(join(root, MAP_FILE), join(root, `${MAP_FILE}.broken-${Date.now()}`));
  return map ?? empty;
}

export async function writeMoveMap(root: string, { folders, written }: MoveMap): Promise<void> {
  const stored = { claude: Object.fromEntries(folders), written: Object.fromEntries(written) };
  await replaceFile(await resolveRealChildPath(root, MAP_FILE), jsonText(stored));
}

/** The source ids of the pages whose folders no longer hold what the last move wrote. */
export async function pagesChangedSinceMove(root: string, { folders, written }: MoveMap) {
  const changed = new Set<string>();
  for (const [sourceId, folder] of folders) {
    for (const [path, digest] of Object.entries(written.get(sourceId) ?? {})) {
      if ((await readInside(root, `${folder}/${path}`).then(digestOf, () => undefined)) === digest)
        continue;
      changed.add(sourceId);
      break;
    }
  }
  return changed;
}

const readInside = async (root: string, path: string) =>
  readGrantedFile(await resolveRealChildPath(root, path), {
    root: await realpath(root),
    maxBytes: READ_CEILING_BYTES,
  });

function mapOf(stored: unknown): MoveMap | undefined {
  const { claude, written = {} } = fieldsOf(stored);
  if (!isTableOf(claude, isFolderName) || !isTableOf(written, isDigestTable)) return undefined;
  return { folders: new Map(Object.entries(claude)), written: new Map(Object.entries(written)) };
}

const isTableOf = <Value>(
  table: unknown,
  isValue: (value: unknown) => value is Value,
): table is Record<string, Value> => isRecord(table) && Object.values(table).every(isValue);

const isDigestTable = (table: unknown) => isTableOf(table, (digest) => typeof digest === "string");

/** The agent can edit the map, and must not steer a page into the root itself or a hidden folder. */
const isFolderName = (name: unknown): name is string =>
  typeof name === "string" && /^[^./\\][^/\\]*$/.test(name);
