// Which of a folder's files are published, and why the others are left out.
import { byCodeUnits } from "@ombrelay/foundation/values/texts";
import type { SkippedFile } from "@ombrelay/types/artifacts";
import { folderFileType, isHiddenPath, normalizeFolderPath } from "./folder-rules.ts";
import type { FolderEntry } from "./folder-walk.ts";

/** `path` is the published path, and `source` the one to read it by, as the disk spells it. */
export type PlannedFile = { path: string; source: string; contentType: string; size: number };

export const byPath = (a: { path: string }, b: { path: string }) => byCodeUnits(a.path, b.path);

/** The files in the order of their paths. */
export function sortOut(entries: readonly FolderEntry[]) {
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
  return { files: [...files.values()].sort(byPath), skipped: [...skipped, ...twins] };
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
