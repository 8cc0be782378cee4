import { chmod, readdir } from "node:fs/promises";
import { join } from "node:path";
import { mapBounded } from "../async/map-bounded.ts";
import { entryAt } from "./look-up.ts";

/**
 * Lets this user change a file, or a folder with all it holds. Links are left out: `chmod` would
 * change their targets, which may lie anywhere. Failures are left for the caller's own work to
 * report.
 */
export async function makeWritable(path: string): Promise<void> {
  const found = await entryAt(path);
  if (!found || found.isSymbolicLink()) return;
  const wanted = found.mode | (found.isDirectory() ? 0o700 : 0o200);
  if (wanted !== found.mode) await chmod(path, wanted).catch(() => {});
  if (!found.isDirectory()) return;
  const names = await readdir(path).catch(() => []);
  await mapBounded(names, (name) => makeWritable(join(path, name)));
}
