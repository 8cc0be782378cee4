// Makes one read-only copy of an organisation skill: filled beside its place, verified, then
// renamed into it, so that a copy is always whole or absent.
import { randomUUID } from "node:crypto";
import { chmod, mkdir, readdir, rename, writeFile } from "node:fs/promises";
import { dirname, join, relative, sep } from "node:path";
import { inPool, mapBounded } from "@ombrelay/foundation/async/map-bounded";
import { digestOfFile } from "@ombrelay/foundation/files/digest";
import { errorCodeOf } from "@ombrelay/foundation/values/errors";
import { jsonText } from "@ombrelay/foundation/values/json-text";
import { isSkillFolderNoise, ORG_SKILL_MANIFEST } from "@ombrelay/skills/names";
import { retryWhileBusy } from "@ombrelay/skills/retry-while-busy";
import { isScript } from "@ombrelay/skills/script-mode";
import { identityOf } from "../folder-identity.ts";
import {
  type ListedFile,
  manifestSchema,
  type OrgSkillListing,
  orgSkillCopyFolder,
  readManifest,
} from "./listing.ts";
import { fetchListedFile, fetchListing, type SkillOnRail } from "./rail-files.ts";
import { INCOMING, removeFolder, removeIfEmpty, removeSetAside } from "./remove-copies.ts";

export const DEFAULT_COPY_LIMITS = { concurrency: 4, perFileMs: 30_000, totalMs: 60_000 };
export type CopyLimits = typeof DEFAULT_COPY_LIMITS;

/** Returns the copy's folder. The message of a failure is a phrase that says why. */
export async function makeCopy(root: string, skill: SkillOnRail, limits: CopyLimits) {
  const whole = AbortSignal.timeout(limits.totalMs);
  const requestSignal = (...others: AbortSignal[]) =>
    AbortSignal.any([whole, AbortSignal.timeout(limits.perFileMs), ...others]);
  // The desktop removes the root at a sign-out, which must also end a copy that is being made.
  await mkdir(root, { recursive: true });
  const rootBefore = identityOf(root);
  const listing = await fetchListing(skill, requestSignal());
  const copy = orgSkillCopyFolder(root, listing);
  if (await copyHolds(copy, listing)) return copy;

  const incoming = join(dirname(copy), INCOMING + randomUUID());
  try {
    await fill(incoming, listing, limits.concurrency, (file, failed) =>
      fetchListedFile(skill, file, requestSignal(failed)),
    );
    if (!(await copyHolds(incoming, listing)) || identityOf(root) !== rootBefore) {
      throw new Error("the folder being filled changed before it was in place");
    }
    await moveIntoPlace(incoming, copy, listing);
    return copy;
  } finally {
    await removeSetAside(incoming);
    await removeIfEmpty(dirname(copy));
  }
}

async function fill(
  folder: string,
  listing: OrgSkillListing,
  fetchesAtOnce: number,
  fetchFile: (file: ListedFile, failed: AbortSignal) => Promise<Buffer>,
) {
  const folders = new Set(listing.files.map(({ path }) => dirname(join(folder, path))));
  await mapBounded([...folders], (path) => mkdir(path, { recursive: true }));
  // A file is written while the next one is fetched, so that the rail never waits for the disk.
  const writes: Promise<void>[] = [];
  await inPool(listing.files, fetchesAtOnce, async (file, failed) => {
    const bytes = await fetchFile(file, failed);
    const write = writeReadOnly(join(folder, file.path), bytes, canBeRun(file, bytes));
    write.catch(() => {}); // thrown below, once nothing writes any more
    writes.push(write);
  }).finally(() => Promise.allSettled(writes));
  await Promise.all(writes);
  const manifest = jsonText(manifestSchema.parse(listing));
  await writeReadOnly(join(folder, ORG_SKILL_MANIFEST), manifest, false);
}

const canBeRun = ({ path }: ListedFile, bytes: Buffer) =>
  path.startsWith("scripts/") || isScript(bytes);

const writeReadOnly = (path: string, content: string | Buffer, isExecutable: boolean) =>
  writeFile(path, content, { flag: "wx", mode: isExecutable ? 0o555 : 0o444 });

const entriesBelow = async (folder: string) =>
  (await readdir(folder, { recursive: true, withFileTypes: true })).map((entry) => ({
    entry,
    path: join(entry.parentPath, entry.name),
  }));

/** Whether the folder is exactly the listing's. What an interpreter caches there is no change. */
async function copyHolds(folder: string, { digest, files }: OrgSkillListing): Promise<boolean> {
  if ((await readManifest(folder))?.digest !== digest) return false;
  try {
    const listed = new Set([ORG_SKILL_MANIFEST, ...files.map(({ path }) => path)]);
    const isExpected = (await entriesBelow(folder)).every(({ entry, path }) => {
      const inside = relative(folder, path).replaceAll(sep, "/");
      return (
        entry.isDirectory() || (listed.has(inside) ? entry.isFile() : isSkillFolderNoise(inside))
      );
    });
    if (!isExpected) return false;
    const digests = await mapBounded(files, ({ path }) => digestOfFile(join(folder, path)));
    return files.every(({ sha256 }, at) => sha256 === digests[at]);
  } catch {
    return false;
  }
}

async function moveIntoPlace(incoming: string, copy: string, listing: OrgSkillListing) {
  // Another process may share the root and have put a good copy there first.
  const unlessItHolds = async (error: unknown) => {
    if (!(await copyHolds(copy, listing))) throw error;
  };
  if (!(await copyHolds(copy, listing))) await removeFolder(copy);
  await retryWhileBusy(() => rename(incoming, copy)).catch(unlessItHolds);
  // Only now, since some systems refuse to rename a read-only folder.
  await makeFoldersReadOnly(copy).catch((error) => {
    if (errorCodeOf(error) !== "ENOENT") return unlessItHolds(error);
  });
}

async function makeFoldersReadOnly(copy: string) {
  const folders = (await entriesBelow(copy)).filter(({ entry }) => entry.isDirectory());
  await mapBounded(folders, ({ path }) => chmod(path, 0o555));
  await chmod(copy, 0o555);
}
