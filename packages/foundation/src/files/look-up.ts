// Looks at paths that may be missing, where that is a result and not an error.
import { access, lstat, readdir, readFile, realpath } from "node:fs/promises";
import { basename, dirname, join, resolve } from "node:path";
import { errorCodeOf } from "../values/errors.ts";

/** What is at the path, without following a final link; undefined when it can't be inspected. */
export const entryAt = (path: string) => lstat(path).catch(() => undefined);

/** The real path, or the path itself when it leads nowhere now. */
export const realPathOrSame = (path: string): Promise<string> => realpath(path).catch(() => path);

/** Whether something is at the path, with its links followed. */
export const exists = (path: string): Promise<boolean> =>
  access(path).then(
    () => true,
    () => false,
  );

/** A `catch` handler that turns a missing file into undefined and rethrows every other error. */
export function unlessMissing(error: unknown): undefined {
  if (errorCodeOf(error) !== "ENOENT") throw error;
}

/** A `catch` handler that names the file in the failure: Node doesn't when only the reading fails. */
export const naming =
  (path: string) =>
  (error: unknown): never => {
    throw Object.assign(error as Error, { path });
  };

/** The file's bytes. Any failure names the file. */
export const readNamed = (path: string): Promise<Buffer> => readFile(path).catch(naming(path));

/**
 * The path with its names as the disk spells them. Many files from a Mac have an "ü" of two characters,
 * the app's lists and the agent's words have the "ü" of one, and Linux takes these for two names.
 */
export async function pathOnDisk(path: string): Promise<string> {
  const parent = dirname(path);
  if (!/[^\0-\x7f]/.test(path) || parent === path || (await entryAt(path))) return path;
  const [folder, name] = [await pathOnDisk(parent), basename(path)];
  const names = await readdir(folder).catch((): string[] => []);
  const spelled = names.includes(name)
    ? name
    : names.find((other) => other.normalize() === name.normalize());
  return join(folder, spelled ?? name);
}

/** The file's text, or undefined when there is no such file. */
export const readIfPresent = async (path: string): Promise<string | undefined> =>
  (await readNamed(path).catch(unlessMissing))?.toString();

/** The folder's entries; none when there is no such folder. */
export const entriesIfPresent = async (folder: string) =>
  (await readdir(folder, { withFileTypes: true }).catch(unlessMissing)) ?? [];

/**
 * An absolute path that a member or a caller gave. A blank at its end counts when something is named so, and
 * is a slip otherwise.
 */
export const givenPath = async (path: string): Promise<string> =>
  path === path.trimEnd() || (await entryAt(path)) ? path : resolve(path.trimEnd());

/** The real path; for something that doesn't exist yet, the one it will have once it is created. */
export async function eventualRealPath(path: string): Promise<string> {
  const [named, parent] = [await pathOnDisk(path), dirname(path)];
  return realpath(named).catch(async () =>
    parent === path ? path : join(await eventualRealPath(parent), basename(path)),
  );
}
