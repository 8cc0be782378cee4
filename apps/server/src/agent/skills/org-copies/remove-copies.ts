// Removes the copies of organisation skills that are no longer wanted.
import { randomUUID } from "node:crypto";
import { rename, rmdir } from "node:fs/promises";
import { join } from "node:path";
import { mapBounded } from "@ombrelay/foundation/async/map-bounded";
import { entriesIfPresent } from "@ombrelay/foundation/files/look-up";
import { makeWritable } from "@ombrelay/foundation/files/make-writable";
import { removeRetrying } from "@ombrelay/foundation/files/remove-entries";
import { errorCodeOf } from "@ombrelay/foundation/values/errors";
import { retryWhileBusy } from "@ombrelay/skills/retry-while-busy";
import { type Manifest, readManifest } from "./listing.ts";

/** Begins the name of a folder that is being filled. */
export const INCOMING = ".incoming-";
const STALE = ".stale-";

export type RemovalPass = {
  /** The skill's current copy, by default the one that the rail named last. */
  current?: string;
  /** Whether a skill's current copy may stay. Older copies never may. */
  keeps(manifest: Manifest): boolean;
  /** A copy that is in use stays for a later pass. */
  isInUse?(copy: string): Promise<boolean>;
  onRemoved?(copy: string): void;
  /** Only at start, when nothing can be filling a folder. */
  removesIncoming?: boolean;
};

/** A skill's folder that can't be read doesn't keep the others' copies; its failure is thrown last. */
export async function removeCopies(root: string, pass: RemovalPass): Promise<void> {
  const failures: unknown[] = [];
  for (const skill of await foldersIn(root)) {
    await removeCopiesOf(join(root, skill), pass).catch((error) => failures.push(error));
  }
  if (failures.length > 0) throw failures[0];
}

export async function removeCopiesOf(skillFolder: string, pass: RemovalPass): Promise<void> {
  const copies: string[] = [];
  for (const name of await foldersIn(skillFolder)) {
    const isIncoming = name.startsWith(INCOMING);
    if (!isIncoming && !name.includes(STALE)) copies.push(join(skillFolder, name));
    else if (!isIncoming || pass.removesIncoming) await removeSetAside(join(skillFolder, name));
  }
  const manifests = await mapBounded(copies, readManifest);
  const latest = Math.max(...manifests.map((manifest) => manifest?.namedAt ?? 0));
  for (const [at, copy] of copies.entries()) {
    const manifest = manifests[at];
    const isCurrent = pass.current ? copy === pass.current : manifest?.namedAt === latest;
    if (manifest && isCurrent && pass.keeps(manifest)) continue;
    if (await pass.isInUse?.(copy)) continue;
    if (await removeFolder(copy)) pass.onRemoved?.(copy);
  }
  await removeIfEmpty(skillFolder);
}

async function foldersIn(folder: string): Promise<string[]> {
  const entries = await entriesIfPresent(folder);
  return entries.filter((entry) => entry.isDirectory()).map(({ name }) => name);
}

/** Renames the copy first, so that it never stands half removed. False when it is held in place. */
export async function removeFolder(copy: string): Promise<boolean> {
  const setAside = copy + STALE + randomUUID();
  await makeWritable(copy);
  try {
    await retryWhileBusy(() => rename(copy, setAside));
  } catch (error) {
    return errorCodeOf(error) === "ENOENT";
  }
  await removeSetAside(setAside);
  return true;
}

/** What can't be removed now waits for the next pass. */
export const removeSetAside = (folder: string) => removeRetrying(folder).catch(() => {});

export const removeIfEmpty = (folder: string) => rmdir(folder).catch(() => {});
