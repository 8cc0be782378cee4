// The one rule for a path that a client names inside a workspace or an inbox.
import { isRecord } from "@ombrelay/foundation/values/plain-object";
import { invalidPath } from "../../core/real-paths/real-paths.ts";

/** A JSON value as text; empty for a missing one and for an object. */
export const asText = (value: unknown): string => (isRecord(value) ? "" : String(value ?? ""));

/** The path with single slashes between its parts. Throws 400 when it is empty or has a dot part. */
export const normalizeWorkspaceRelativePath = (value: unknown): string =>
  normalizeListedPath(asText(value).trim());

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
