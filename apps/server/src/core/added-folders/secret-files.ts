import { createInsideCheck } from "./inside.ts";

/** The suffixes of the files that a database keeps beside itself, which hold the same data. */
const SIDE_FILE = /-(?:wal|shm|journal)$/;

/** A running program's environment: the engine's holds the server's token. */
const ENVIRONMENT = /^\/proc\/.+\/environ$/;

/** Tells whether a real path is one of the secret files, lies in one, or is a side file of one. */
export function createSecretCheck(secrets: readonly string[]): (path: string) => boolean {
  const isHeld = createInsideCheck(secrets);
  return (path) => ENVIRONMENT.test(path) || isHeld(path) || isHeld(path.replace(SIDE_FILE, ""));
}
