import { existsSync } from "node:fs";

/** The first of the paths that exists, or none. */
export const firstExisting = (paths: readonly string[]): string | undefined =>
  paths.find((path) => existsSync(path));
