import { pathText, trimmedText } from "../bridge/arguments.ts";

/** A field of the page's input as trimmed text. Throws when it is blank. */
export function requiredText(input: Record<string, unknown>, field: string): string {
  const text = trimmedText(input[field]);
  if (!text) throw new Error(`${field} is required`);
  return text;
}

/** A field of the page's input as a folder's path, which may end in a blank. Throws when it is blank. */
export function requiredFolder(input: Record<string, unknown>, field: string): string {
  const path = pathText(input[field]);
  if (!path) throw new Error(`${field} is required`);
  return path;
}
