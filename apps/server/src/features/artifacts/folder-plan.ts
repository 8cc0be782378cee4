// Decides from a folder's listing what is published and what is left out. A folder over a cap is
// refused whole, since a part of it would be a broken site.
import { groupedCount, readableSize } from "@ombrelay/foundation/values/amounts";
import type { SkippedFile } from "@ombrelay/types/artifacts";
import { byPath, type PlannedFile, sortOut } from "../../core/artifacts/folder-files.ts";
import { DEFAULT_FOLDER_LIMITS, type FolderLimits } from "../../core/artifacts/folder-rules.ts";
import { type FolderEntry, WALK_CEILING } from "../../core/artifacts/folder-walk.ts";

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

/**
 * `skipped` is there on both outcomes, so a refusal can still tell what was left out.
 */
export type FolderPlan = { skipped: SkippedFile[] } & (
  | { ok: true; entry: string; files: PlannedFile[] }
  | ({ ok: false } & Refusal)
);

type Options = {
  limits?: FolderLimits;
  alreadySkipped?: readonly SkippedFile[];
  truncated?: boolean;
};

/**
 * The checks run in a fixed order and the first that fails gives the answer: a cut-off listing,
 * the entry page, an empty entry page, the number of files, their total size. Only files that
 * sortOut keeps are counted, so a large file that is left out can't push a folder over a cap.
 */
export function planFolder(entries: readonly FolderEntry[], options: Options = {}): FolderPlan {
  const { limits = DEFAULT_FOLDER_LIMITS, alreadySkipped = [], truncated = false } = options;
  const { files, skipped: leftOut } = sortOut(entries);
  const skipped = [...alreadySkipped, ...leftOut];
  const refuse = (refusal: Refusal): FolderPlan => ({ ok: false, ...refusal, skipped });
  // This comes first because a listing that was cut short may lack the very index.html that the
  // next checks look for.
  if (truncated) return refuse(tooManyToList(limits));

  const pages = files.filter(({ contentType }) => contentType === "text/html");
  // The whole path is compared, so "deep/index.html" is no index, though it still opens when it is
  // the only page. Case is ignored, so "INDEX.html" counts.
  const index = pages.find(({ path }) => path.toLowerCase() === "index.html");
  const entry = index ?? (pages.length === 1 ? pages[0] : undefined);
  if (!entry) return refuse(noEntryPage(pages));
  if (entry.size === 0) {
    const message = `The entry page ${entry.path} is empty, so there is nothing to publish. Write the page first.`;
    return refuse({ code: "empty_file", message });
  }
  // The size is looked at only when the number of files fits, so a folder over both caps hears
  // about the number.
  const overCap = tooManyFiles(files, limits) ?? tooLarge(files, limits);
  if (overCap) return refuse(overCap);
  return { ok: true, entry: entry.path, files, skipped: skipped.sort(byPath) };
}

/**
 * There are no files to count here, only the ceiling that the walk reached, so the details carry
 * the limit without a `count`.
 */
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
  // Six pages give five names and "…", while five give just the names.
  const names = pages.slice(0, 5).map(({ path }) => path);
  if (pages.length > names.length) names.push("…");
  const message = `The folder has several .html files and no index.html: ${names.join(", ")}. Name the page that should open first index.html.`;
  return { code: "no_index_html", message };
}

function tooManyFiles(
  { length: count }: PlannedFile[],
  { maxFiles: limit }: FolderLimits,
): Refusal | undefined {
  // A folder exactly at the cap passes: with a limit of 3, three files fit and four are refused as
  // one too many.
  if (count <= limit) return undefined;
  const message = `The folder has ${groupedCount(count)} files to publish, ${groupedCount(count - limit)} more than the ${groupedCount(limit)} a version can hold. Leave some out, and try again.`;
  return { code: "too_many_files", message, details: { limit, count } };
}

function tooLarge(files: PlannedFile[], { maxBytes: limit }: FolderLimits): Refusal | undefined {
  const size = files.reduce((sum, file) => sum + file.size, 0);
  if (size <= limit) return undefined;
  // The five largest come first, with ties in path order, so that the same folder gives the same
  // message each time. The sort works on a copy and leaves the order of `files` alone.
  const largest = files
    .toSorted((a, b) => b.size - a.size || byPath(a, b))
    .slice(0, 5)
    .map((file) => `${file.path} (${readableSize(file.size)})`);
  const message = `The folder is too large to publish. Its files come to ${readableSize(size)}, ${readableSize(size - limit)} more than the ${readableSize(limit)} a version can hold. The largest: ${largest.join(", ")}. Leave some out or shrink them, for example by compressing images, and try again.`;
  return { code: "artifact_too_large", message, details: { limit, size } };
}
