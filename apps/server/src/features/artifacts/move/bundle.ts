// Reads a move bundle. It comes from the member's downloads, so it is read under caps, and only the
// entries that are used here are read at all. Its skills are the shell's to read.
import { MIB } from "@ombrelay/foundation/values/amounts";
import { MOVE_BUNDLE_MAX_BYTES } from "@ombrelay/types/limits";
import type { MoveBundleFacts } from "@ombrelay/types/move-bundle";
import * as z from "zod";
import { isSourceId, type MovePage, pageFromEntries } from "./bundle-page.ts";
import { readSmallJson } from "./json.ts";
import { EntryTooLarge, unzipWithin } from "./unzip.ts";

/**
 * Counts every entry of the zip, also those that are never read.
 */
const MAX_ENTRIES = 20_000;
const MAX_UNPACKED_BYTES = 200 * MIB;

/** 0 was written by an early trial of the packing skill, which packed no data. */
const FORMATS = [0, 1];

export type MoveBundle = MoveBundleFacts & { pages: MovePage[] };

type Code =
  "bundle_too_large" | "invalid_bundle" | "not_a_move_bundle" | "unknown_source" | "bundle_too_new";

/**
 * The message is just the code; the error that led to it, if there was one, is in `cause`.
 */
export class MoveBundleError extends Error {
  readonly code: Code;

  constructor(code: Code, options?: ErrorOptions) {
    super(code, options);
    this.name = "MoveBundleError";
    this.code = code;
  }
}

const text = z.string().nullish();
const BundleFile = z.object({
  format: z.int(),
  source: z.string(),
  skill: text,
  skills: z.array(z.string()).nullish(),
});
const SkippedFile = z.array(
  z.object({ id: text, sourceId: text, title: text, reason: text, kind: text }),
);

/**
 * Goes through the zip twice: rootOf finds where the bundle begins without unpacking anything,
 * then readEntries unpacks what lies below that root. The zip's own size is checked before either.
 * The source is checked before the format, since the format numbers mean something only for a
 * known source.
 */
export async function readMoveBundle(zip: Buffer): Promise<MoveBundle> {
  if (zip.length > MOVE_BUNDLE_MAX_BYTES) throw new MoveBundleError("bundle_too_large");
  const entries = await readEntries(zip, await rootOf(zip));
  const bundle = readSmallJson(entries.get("bundle.json"), BundleFile);
  if (!bundle) throw new MoveBundleError("not_a_move_bundle");
  if (bundle.source !== "claude") throw new MoveBundleError("unknown_source");
  if (!FORMATS.includes(bundle.format)) throw new MoveBundleError("bundle_too_new");
  return {
    source: bundle.source,
    format: bundle.format,
    skill: bundle.skill ?? null,
    skills: bundle.skills ?? [],
    pages: pagesOf(entries).sort(newestFirst),
    skipped: (readSmallJson(entries.get("skipped.json"), SkippedFile) ?? []).map((left) => ({
      sourceId: left.sourceId ?? left.id ?? null,
      title: left.title ?? null,
      reason: left.reason ?? null,
      kind: left.kind === "skill" || left.kind === "plugin" ? left.kind : "page",
    })),
  };
}

/** Empty for a folder's entry and for a name that climbs out. */
function entryPath(name: string): string {
  // Both slashes separate, so a zip packed with backslashes reads the same: "pages\new\.\a.css"
  // becomes "pages/new/a.css". The empty result matches none of the patterns used below, so such
  // an entry is passed over.
  const segments = name.split(/[\\/]/);
  if (segments.at(-1) === "" || segments.includes("..")) return "";
  return segments.filter((segment) => segment !== "" && segment !== ".").join("/");
}

/** What every path of the bundle begins with: nothing, or the one folder that was zipped. */
async function rootOf(zip: Buffer): Promise<string> {
  const roots: string[] = [];
  let count = 0;
  // The filter is used only to see the names. It answers false for each of them, so nothing is
  // unpacked in this pass.
  await unzip(zip, ({ name }) => {
    if (++count > MAX_ENTRIES) throw new EntryTooLarge();
    const found = /^([^/]+\/)?bundle\.json$/.exec(entryPath(name));
    if (found) roots.push(found[1] ?? "");
    return false;
  });
  const [root, second] = roots;
  // Two bundle.json files, one at the top and one in a folder, would leave open which root is
  // meant, so that is refused like having none.
  if (root === undefined || second !== undefined) throw new MoveBundleError("not_a_move_bundle");
  return root;
}

/**
 * The first group is the page's folder, the second the path inside it. The `s` flag lets a name
 * with a line break match too.
 */
const PAGE_ENTRY = /^pages\/([^/]+)\/(page\.json|files\/.+|db\/.+\.json)$/s;

/** By their paths below the root. */
async function readEntries(zip: Buffer, root: string): Promise<Map<string, Buffer>> {
  const pathOf = (name: string) => {
    const path = entryPath(name);
    // An entry outside the root gets the empty path and is not read. With an empty root, each path
    // stays whole.
    return path.startsWith(root) ? path.slice(root.length) : "";
  };
  let declared = 0;
  const entries = await unzip(zip, ({ name, originalSize }) => {
    const path = pathOf(name);
    const isRead = path === "bundle.json" || path === "skipped.json" || PAGE_ENTRY.test(path);
    // The skills count toward the cap although they are not unpacked here. Entries that are
    // neither read nor skills don't count.
    if (isRead || path.startsWith("skills/")) declared += originalSize;
    // Declared sizes are added up while entries are being chosen, so the zip is refused before the
    // entry that passes the cap is accepted.
    if (declared > MAX_UNPACKED_BYTES) throw new EntryTooLarge();
    return isRead;
  });
  // Two names that lead to one path, such as "a/b" and "a\b", leave only the later entry.
  return new Map(entries.entries().map(([name, bytes]) => [pathOf(name), bytes]));
}

/**
 * Gives both passes the same errors: an EntryTooLarge, also one thrown by a filter, becomes
 * "bundle_too_large", and any other failure "invalid_bundle".
 */
const unzip = (zip: Buffer, filter: Parameters<typeof unzipWithin>[1]["filter"]) =>
  unzipWithin(zip, { filter }).catch((cause: unknown) => {
    throw new MoveBundleError(
      cause instanceof EntryTooLarge ? "bundle_too_large" : "invalid_bundle",
      { cause },
    );
  });

function pagesOf(entries: Map<string, Buffer>): MovePage[] {
  const folders = new Map<string, Map<string, Buffer>>();
  for (const [path, bytes] of entries) {
    const [, id = "", inside = ""] = PAGE_ENTRY.exec(path) ?? [];
    // bundle.json and skipped.json don't match PAGE_ENTRY, so their id is empty and fails this
    // check along with malformed folder names.
    if (isSourceId(id)) folders.set(id, (folders.get(id) ?? new Map()).set(inside, bytes));
  }
  return [...folders].map(([id, own]) => pageFromEntries(id, own));
}

/**
 * Dates are compared as text, so the order is right only when they share one format, such as
 * "2026-02" and "2026-01". A page without a date goes last, and equal dates fall back to the
 * title.
 */
const newestFirst = (a: MovePage, b: MovePage) =>
  (b.updatedAt ?? "").localeCompare(a.updatedAt ?? "") || a.title.localeCompare(b.title);
