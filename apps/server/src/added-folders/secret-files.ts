import { isInside } from "./inside.ts";

/** Behind a database's name: the files it keeps beside itself, which hold the same. */
const SIDE_FILE = /-(?:wal|shm|journal)$/;

/** A running program's environment: the engine's holds the server's token. */
const ENVIRONMENT = /^\/proc\/.+\/environ$/;

/** Whether the path is one of the secret files, lies in one, or is a side file of one. All are real paths. */
export function isSecretFile(path: string, secrets: readonly string[]): boolean {
  if (ENVIRONMENT.test(path)) return true;
  const main = path.replace(SIDE_FILE, "");
  return secrets.some((secret) => secret === main || isInside(secret, path));
}
