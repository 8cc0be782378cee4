// Decides from a folder's listing what is published and what is left out. A folder over a cap is
// refused whole, since a part of it would be a broken site.
import { groupedCount, readableSize } from "@ombrelay/foundation/values/amounts";
import { byCodeUnits } from "@ombrelay/foundation/values/texts";
import type { SkippedFile } from "@ombrelay/types/artifacts";
import {
  DEFAULT_FOLDER_LIMITS,
  type FolderLimits,
  folderFileType,
  isHiddenPath,
  normalizeFolderPath,
} from "../../core/artifacts/folder-rules.ts";
import { type FolderEntry, WALK_CEILING } from "../../core/artifacts/folder-walk.ts";

/** `path` is the published path, and `source` the one to read it by, as the disk spells it. */
export type PlannedFile = { path: string; source: string; contentType: string; size: number };

type Refusal = {
  code:
    | "too_many_files"
    | "artifact_too_large"
    | "no_html_in_folder"
    | "no_index_html"
    | "empty_file";
  message: string;
  details?: Record<string, number>;
};

export type FolderPlan = { skipped: SkippedFile[] } & (
  | { ok: true; entry: string; files: PlannedFile[] }
  | ({ ok: false } & Refusal)
);

type Options = {
  limits?: FolderLimits;
  alreadySkipped?: readonly SkippedFile[];
  truncated?: boolean;
};

export function planFolder(entries: readonly FolderEntry[], options: Options = {}): FolderPlan {
  const { limits = DEFAULT_FOLDER_LIMITS, alreadySkipped = [], truncated = false } = options;
  const sorted = sortOut(entries);
  const skipped = [...alreadySkipped, ...sorted.skipped];
  const refuse = (refusal: Refusal): FolderPlan => ({ ok: false, ...refusal, skipped });
  if (truncated) return refuse(tooManyToList(limits));

  const pages = sorted.files.filter(({ contentType }) => contentType === "text/html");
  const index = pages.find(({ path }) => path.toLowerCase() === "index.html");
  const entry = index ?? (pages.length === 1 ? pages[0] : undefined);
  if (!entry) return refuse(noEntryPage(pages));
  if (entry.size === 0) {
    const message = `The entry page ${entry.path} is empty, so there is nothing to publish. Write the page first.`;
    return refuse({ code: "empty_file", message });
  }
  const overCap = tooManyFiles(sorted.files, limits) ?? tooLarge(sorted.files, limits);
  if (overCap) return refuse(overCap);
  return {
    ok: true,
    entry: entry.path,
    files: sorted.files.sort(byPath),
    skipped: skipped.sort(byPath),
  };
}

const byPath = (a: { path: string }, b: { path: string }) => byCodeUnits(a.path, b.path);

function sortOut(entries: readonly FolderEntry[]) {
  const files = new Map<string, PlannedFile>();
  const skipped: SkippedFile[] = [];
  // Two names may become one when normalised, and the cloud couldn't tell them apart.
  const twins: SkippedFile[] = [];
  for (const verdict of entries.toSorted(byPath).map(judge)) {
    if ("reason" in verdict) skipped.push(verdict);
    else if (files.has(verdict.path))
      twins.push({ path: verdict.path, reason: "name not allowed" });
    else files.set(verdict.path, verdict);
  }
  return { files: [...files.values()], skipped: [...skipped, ...twins] };
}

const PROBLEM_REASONS = {
  outside: "outside the folder",
  "not-a-file": "not a regular file",
  "hard-linked": "hard-linked file (copy it instead)",
};

function judge({
  path: listed,
  source = listed,
  size,
  problem,
}: FolderEntry): PlannedFile | SkippedFile {
  if (problem) return { path: listed, reason: PROBLEM_REASONS[problem] };
  if (isHiddenPath(listed)) return { path: listed, reason: "hidden" };
  const path = normalizeFolderPath(listed);
  if (path === undefined) return { path: listed, reason: "name not allowed" };
  const contentType = folderFileType(path);
  return contentType ? { path, source, contentType, size } : { path, reason: "type not allowed" };
}

const tooManyToList = ({ maxFiles }: FolderLimits): Refusal => ({
  code: "too_many_files",
  message: `The folder has more than ${groupedCount(WALK_CEILING)} files, and a version can hold ${groupedCount(maxFiles)}. Publish a folder that holds only the page and the files it uses.`,
  details: { limit: maxFiles },
});

function noEntryPage(pages: PlannedFile[]): Refusal {
  if (pages.length === 0) {
    const message = "The folder has no .html file to open. Add an index.html.";
    return { code: "no_html_in_folder", message };
  }
  const names = pages.slice(0, 5).map(({ path }) => path);
  if (pages.length > names.length) names.push("…");
  const message = `The folder has several .html files and no index.html: ${names.join(", ")}. Name the page that should open first index.html.`;
  return { code: "no_index_html", message };
}

function tooManyFiles(
  { length: count }: PlannedFile[],
  { maxFiles: limit }: FolderLimits,
): Refusal | undefined {
  if (count <= limit) return undefined;
  const message = `The folder has ${groupedCount(count)} files to publish, ${groupedCount(count - limit)} more than the ${groupedCount(limit)} a version can hold. Leave some out, and try again.`;
  return { code: "too_many_files", message, details: { limit, count } };
}

function tooLarge(files: PlannedFile[], { maxBytes: limit }: FolderLimits): Refusal | undefined {
  const size = files.reduce((sum, file) => sum + file.size, 0);
  if (size <= limit) return undefined;
  const largest = files
    .toSorted((a, b) => b.size - a.size || byPath(a, b))
    .slice(0, 5)
    .map((file) => `${file.path} (${readableSize(file.size)})`);
  const message = `The folder is too large to publish. Its files come to ${readableSize(size)}, ${readableSize(size - limit)} more than the ${readableSize(limit)} a version can hold. The largest: ${largest.join(", ")}. Leave some out or shrink them, for example by compressing images, and try again.`;
  return { code: "artifact_too_large", message, details: { limit, size } };
}
