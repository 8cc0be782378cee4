// Where development keeps what takes long to make, such as an unpacked browser.
import { accessSync, constants, lstatSync, mkdirSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";

const SHARED = join(import.meta.dirname, "../../../../node_modules/.cache");

/** Beside the installed modules. Where those are another user's, a folder of this user's own. */
export function cacheFolder(name: string, shared = SHARED): string {
  const folder = join(shared, name);
  try {
    mkdirSync(folder, { recursive: true });
    accessSync(folder, constants.W_OK);
    return folder;
  } catch {
    const own = join(ownFolder(), name);
    mkdirSync(own, { recursive: true });
    return own;
  }
}

/** Programs are started from it, so nobody else may have made it. */
function ownFolder(): string {
  const user = process.getuid?.() ?? "own";
  const folder = join(tmpdir(), `plenvo-development-${user}`);
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const found = lstatSync(folder);
  if (found.isDirectory() && (user === "own" || found.uid === user)) return folder;
  throw new Error(`${folder} belongs to another user. Remove it, or name another place in TMPDIR.`);
}
