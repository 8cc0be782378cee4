// Reads what was thrown, whatever its type.
import { isPlainObject } from "./plain-object.ts";

/** The code of any error that carries one as text: a refusal's, a file system error's, a port's. */
export function errorCodeOf(error: unknown): string | undefined {
  const isObject = isPlainObject(error) || error instanceof Error;
  const code = isObject ? (error as { code?: unknown }).code : undefined;
  return typeof code === "string" ? code : undefined;
}

/** What went wrong, in the error's own words. */
export const messageOf = (error: unknown): string =>
  error instanceof Error ? error.message : String(error);
