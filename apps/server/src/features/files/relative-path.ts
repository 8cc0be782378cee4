// The one rule for a path that a client names inside a workspace or an inbox.
import { readdir } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { isRecord } from "@ombrelay/foundation/values/plain-object";
import { invalidPath } from "../../core/real-paths/real-paths.ts";

/** A JSON value as text; empty for a missing one and for an object. */
export const asText = (value: unknown): string => (isRecord(value) ? "" : String(value ?? ""));

/** The path with single slashes between its parts. Throws 400 when it is empty or has a dot part. */
export const normalizeWorkspaceRelativePath = (value: unknown): string =>
  normalizeListedPath(asText(value).trim());

/**
 * The same for an entry below `root`. Blanks around the path belong to it when an entry there is named
 * so: many put one before a name to sort it first, and "Plan.md" may lie beside " Plan.md".
 */
export async function pathNamedIn(root: string, value: unknown): Promise<string> {
  const text = asText(value);
  const path = normalizeWorkspaceRelativePath(text);
  if (text === text.trim()) return path;
  const isThere = async (entry: string) =>
    // By the folder's list, as Windows finds "a" under the name "a ", too.
    (await readdir(join(root, dirname(entry))).catch((): string[] => [])).includes(basename(entry));
  const asGiven = normalizeListedPath(text);
  if (await isThere(asGiven)) return asGiven;
  // What is new in such a folder isn't there yet.
  const inFolder = normalizeListedPath(text.trimEnd());
  return (await isThere(inFolder.split("/", 1).join())) ? inFolder : path;
}

/** The same for a path from one of this server's lists, where names may begin or end with a blank. */
export function normalizeListedPath(text: string): string {
  if (text.includes("\0")) throw invalidPath("Path contains null byte");
  const path = normalizeResolvedRelativePath(text.replace(/^[\\/]*(?:\.[\\/])?/, ""));
  if (path === undefined) throw invalidPath("Path traversal is not allowed");
  if (!path) throw invalidPath("Path is required");
  return path;
}

/** For a path found on disk, which is never trimmed. Undefined when a part is "." or "..". */
export function normalizeResolvedRelativePath(path: string): string | undefined {
  const parts = path.split(/[\\/]/).filter(Boolean);
  return parts.some((part) => part === "." || part === "..") ? undefined : parts.join("/");
}
