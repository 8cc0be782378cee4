// Reads what was thrown, whatever its type.
import { isPlainObject } from "./plain-object.ts";

/** The string `code` of any error that has one, such as an API or a file system error. */
export function errorCodeOf(error: unknown): string | undefined {
  const isObject = isPlainObject(error) || error instanceof Error;
  const code = isObject ? (error as { code?: unknown }).code : undefined;
  return typeof code === "string" ? code : undefined;
}

/** The error's message, whatever was thrown. */
export const messageOf = (error: unknown): string =>
  error instanceof Error ? error.message : String(error);
