// Lists a workspace's tree, a page at a time.
import { mapBounded } from "@ombrelay/foundation/async/map-bounded";
import { entryAt } from "@ombrelay/foundation/files/look-up";
import { byCodeUnits } from "@ombrelay/foundation/values/texts";
import { fileRevision } from "./file-state.ts";
import { normalizeListedPath, pathNamedIn } from "./relative-path.ts";
import { type FoundEntry, walkTree } from "./walk.ts";

const FILE_SESSION_CATALOG_DEFAULT_LIMIT = 2000;
const FILE_SESSION_CATALOG_MAX_LIMIT = 10_000;
const UNLISTED_FOLDERS = [".git", "node_modules"];

type CatalogQuery = { prefix?: string; after?: string; includeDirs: boolean; limit: number };

export async function parseCatalogQuery(
  root: string,
  query: URLSearchParams,
): Promise<CatalogQuery> {
  const [prefix, after] = [query.get("prefix"), query.get("after")];
  const limit = wholeNumberIn(query, "limit") || FILE_SESSION_CATALOG_DEFAULT_LIMIT;
  return {
    prefix: prefix?.trim() ? await pathNamedIn(root, prefix) : undefined,
    after: after ? normalizeListedPath(after) : undefined,
    includeDirs: query.get("includeDirs") !== "false",
    limit: Math.min(limit, FILE_SESSION_CATALOG_MAX_LIMIT),
  };
}

/** Rounded down; 0 when it is missing, negative or no number. */
export function wholeNumberIn(query: URLSearchParams, name: string): number {
  const number = Math.floor(Number(query.get(name)));
  return Number.isFinite(number) && number > 0 ? number : 0;
}

export async function readCatalogPage(root: string, query: CatalogQuery) {
  const { prefix, after, includeDirs, limit } = query;
  const page = createPage(limit);
  let total = 0;
  await walkTree(root, (entry) => {
    const { path, name, kind } = entry;
    if (kind === "dir" && UNLISTED_FOLDERS.includes(name)) return false;
    if (prefix && !isAtOrBelow(prefix, path)) return isAtOrBelow(path, prefix);
    if ((includeDirs || kind === "file") && (!after || comparePaths(path, after) > 0)) {
      total += 1;
      page.offer(entry);
    }
    return true;
  });
  const entries = page.entries();
  const truncated = total > entries.length;
  const items = (await mapBounded(entries, describe)).flat();
  return { total, truncated, nextAfter: truncated ? entries.at(-1)?.path : undefined, items };
}

const isAtOrBelow = (folder: string, path: string) =>
  path === folder || path.startsWith(`${folder}/`);

/** The locale counts a composed and a decomposed name as equal, which would hide one from paging. */
const comparePaths = (a: string, b: string) => a.localeCompare(b) || byCodeUnits(a, b);

/** Keeps the first `limit` paths in order. Most of a large tree costs one comparison, not a sort. */
function createPage(limit: number) {
  let kept: FoundEntry[] = [];
  let last: string | undefined;
  function cut() {
    kept = kept.sort((a, b) => comparePaths(a.path, b.path)).slice(0, limit);
    last = kept[limit - 1]?.path;
    return kept;
  }
  return {
    offer(entry: FoundEntry) {
      if (last !== undefined && comparePaths(entry.path, last) > 0) return;
      if (kept.push(entry) >= 2 * limit) cut();
    },
    entries: cut,
  };
}

/** No item for an entry that has gone since the walk. */
async function describe({ path, kind, fullPath }: FoundEntry) {
  const entry = await entryAt(fullPath);
  if (!entry) return [];
  const state = { size: kind === "dir" ? 0 : entry.size, mtimeMs: entry.mtimeMs };
  return [{ path, kind, ...state, revision: fileRevision(state) }];
}
