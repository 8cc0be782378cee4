// One page of a move bundle, made from the entries of its folder.
import { posix } from "node:path";
import type { MovePageFacts, MovePageProblem } from "@ombrelay/types/move-bundle";
import * as z from "zod";
import {
  DEFAULT_FOLDER_LIMITS,
  folderFileType,
  isHiddenPath,
  isSystemJunk,
} from "../../../core/artifacts/folder-rules.ts";
import { readSmallJson } from "./json.ts";
import { type MoveData, moveDataFor } from "./page-data.ts";

export type MovePage = MovePageFacts & {
  /** Whether it calls the other assistant's page runtime at all. */
  reachesForClaude: boolean;
  /** By their paths in the page: only files that a published folder may carry. */
  files: Map<string, Buffer>;
  /** By their paths, such as "boards/b1/cards/c2". */
  documents: Map<string, Buffer>;
  /** Null for a page that keeps no data. */
  data: MoveData | null;
};

/**
 * Only these names get into a page's `uses`; any other that page.json lists is dropped.
 */
const CLAUDE_CAPABILITIES = [
  "db",
  "user",
  "sample",
  "mcp",
  "comments",
  "room",
  "assets",
  "artifact",
  "self",
  "downloads",
  "files",
];

/**
 * Finds calls such as `.use("db")` and `.use?.( 'db' )`. The name must be written out in quotes,
 * so one held in a variable isn't found.
 */
const USE_CALL = /\.use(?:\?\.)?\(\s*["'`](\w+)["'`]\s*\)/g;

const text = z.string().nullish();
/**
 * Each field may be missing or null, so that a page with few facts is still listed.
 */
const PageFile = z.object({
  sourceId: text,
  title: text,
  updatedAt: text,
  audience: text,
  peopleCount: z.number().nullish(),
  raw: z
    .object({ uses: z.array(z.string()).nullish(), declaration: z.unknown().optional() })
    .nullish(),
});

const AUDIENCES = ["only_me", "organization", "people"] as const;

/**
 * The id can hold no dot, slash or space, so "../x" fails and can't act as a path.
 */
export const isSourceId = (id: string): boolean => /^[\w-]{1,64}$/.test(id);

/**
 * Takes one page's entries by their paths inside its folder, as pagesOf in bundle.ts groups them.
 * Facts that page.json lacks fall back: the title and the source id to the folder's name, the
 * audience to "unknown".
 */
export function pageFromEntries(folderId: string, entries: Map<string, Buffer>): MovePage {
  const { sourceId, title, updatedAt, audience, peopleCount, raw } =
    readSmallJson(entries.get("page.json"), PageFile) ?? {};
  const below = (folder: string) =>
    [...entries]
      .filter(([path]) => path.startsWith(folder))
      .map(([path, bytes]) => [path.slice(folder.length), bytes] as const);
  // Filtering comes before the scan and the sum below, so a hidden or unsupported file adds
  // neither to `uses` nor to `bytes`.
  const files = new Map(below("files/").filter(([path]) => isPublishable(path)));
  // Cutting five characters off relies on the caller to pass only "db/" paths that end in ".json":
  // "db/notes/n0.json" becomes "notes/n0".
  const documents = new Map(
    below("db/").map(([path, bytes]) => [path.slice(0, -".json".length), bytes]),
  );

  const code = [...files]
    .flatMap(([path, bytes]) => (/\.(html|js)$/i.test(path) ? [bytes.toString()] : []))
    .join("\n");
  // What page.json declares and what the code calls are joined, since either may be incomplete. A
  // declared "room" and a call of `use("db")` give ["db", "room"].
  const named = new Set([...(raw?.uses ?? []), ...code.matchAll(USE_CALL).map((call) => call[1])]);
  const uses = CLAUDE_CAPABILITIES.filter((name) => named.has(name)).sort();
  // Other capabilities leave `data` null, and then none of the page's documents gets a place in
  // the cloud.
  const keepsData = uses.includes("db") || uses.includes("user");
  const bytes = files.values().reduce((sum, file) => sum + file.length, 0);
  return {
    sourceId: sourceId && isSourceId(sourceId) ? sourceId : folderId,
    title: title?.trim() || folderId,
    updatedAt: updatedAt ?? null,
    audience: AUDIENCES.find((known) => known === audience) ?? "unknown",
    peopleCount: peopleCount ?? null,
    uses,
    reachesForClaude: uses.length > 0 || code.includes("window.claude"),
    files,
    documents,
    data: keepsData
      ? moveDataFor({ declaration: raw?.declaration, documentPaths: [...documents.keys()], code })
      : null,
    bytes,
    problem: problemOf(files, bytes),
  };
}

const isPublishable = (path: string) =>
  !isSystemJunk(posix.basename(path)) && !isHiddenPath(path) && folderFileType(path) !== undefined;

export const isHtmlPath = (path: string): boolean => folderFileType(path) === "text/html";

/** The page that opens first: "index.html", else the only page there is. */
export function entryPageOf(files: ReadonlyMap<string, unknown>): string | undefined {
  if (files.has("index.html")) return "index.html";
  const pages = [...files.keys()].filter(isHtmlPath);
  return pages.length === 1 ? pages[0] : undefined;
}

/**
 * Names the first problem only, and null when there is none. "empty" means that no publishable
 * file is left, so a page with nothing but a .docx is empty too. Exactly at a cap still passes.
 */
function problemOf(files: Map<string, Buffer>, bytes: number): MovePageProblem | null {
  if (files.size === 0) return "empty";
  if (!entryPageOf(files)) return "no_index_html";
  if (files.size > DEFAULT_FOLDER_LIMITS.maxFiles) return "too_many_files";
  return bytes > DEFAULT_FOLDER_LIMITS.maxBytes ? "too_large" : null;
}
