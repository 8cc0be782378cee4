import { trimmedText } from "../bridge/arguments.ts";

/** A field of the page's input as trimmed text. Throws when it is blank. */
export function requiredText(input: Record<string, unknown>, field: string): string {
  const text = trimmedText(input[field]);
  if (!text) throw new Error(`${field} is required`);
  return text;
}
