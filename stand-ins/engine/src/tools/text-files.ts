/** How the tools that change files read and write them. */
import { randomUUID } from "node:crypto";
import { constants } from "node:fs";
import {
  access,
  chmod,
  chown,
  mkdir,
  readFile,
  realpath,
  rename,
  rm,
  stat,
  writeFile,
} from "node:fs/promises";
import { dirname, join } from "node:path";

/**
 * A file's text, or undefined when there is none. A file that is going to be changed must be text
 * through and through: other bytes would be lost on the way.
 */
export async function readText(path: string, mayBeBytes = false): Promise<string | undefined> {
  const found = await stat(path).catch(() => undefined);
  if (!found) return undefined;
  if (!found.isFile()) throw new Error(`${path} is no file.`);
  const bytes = await readFile(path);
  const text = bytes.toString();
  if (!mayBeBytes && !Buffer.from(text).equals(bytes)) {
    throw new Error(`${path} isn't UTF-8 text, so changing it here would damage it.`);
  }
  return text;
}

/**
 * Writes beside the file first: when the disk is full, the old text stays. A write-protected file is
 * refused, and one that would change hands is written in place.
 */
export async function writeText(path: string, text: string) {
  await mkdir(dirname(path), { recursive: true });
  const place = await realpath(path).catch(() => path); // write through a link, don't replace it
  const old = await stat(place).catch(() => undefined);
  if (old) await access(place, constants.W_OK);
  const next = join(dirname(place), `.${randomUUID()}.tmp`);
  try {
    await writeFile(next, text);
    if (old) {
      const keepsOwner = await chown(next, old.uid, old.gid).then(
        () => true,
        () => false,
      );
      if (!keepsOwner) {
        await writeFile(place, text);
        await rm(next);
        return;
      }
      await chmod(next, old.mode);
    }
    await rename(next, place);
  } catch (error) {
    await rm(next, { force: true });
    throw error;
  }
}

/** Serialises changes, so that none is computed from a text that another has replaced. */
export function createTurns() {
  let last: Promise<unknown> = Promise.resolve();
  return <Result>(change: () => Promise<Result>): Promise<Result> => {
    const made = last.then(change);
    last = made.catch(() => {});
    return made;
  };
}

export type Turns = ReturnType<typeof createTurns>;
