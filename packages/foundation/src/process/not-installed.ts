import { errorCodeOf } from "../values/errors.ts";

/**
 * Whether a program couldn't be started because it isn't there. For one that is searched for, the
 * system reports a refusal instead when any folder on the search path is closed.
 */
export function isNotInstalled(error: unknown, program: string): boolean {
  const isSearchedFor = !/[\\/]/.test(program);
  const code = errorCodeOf(error);
  return code === "ENOENT" || (isSearchedFor && code === "EACCES");
}
