// A print loads from a copy of the document's folder that holds only what the agent itself may read,
// so no address in the page can name anything else.
import { type BigIntStats, createWriteStream } from "node:fs";
import { lstat, mkdir, readdir, rm } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { pipeline } from "node:stream/promises";
import { isOnDriveAway } from "@ombrelay/foundation/files/drive-away";
import { naming } from "@ombrelay/foundation/files/look-up";
import {
  isSameFile,
  mismatchOf,
  openWithoutFollowing,
} from "@ombrelay/foundation/files/opened-file";
import { isRefusedAccess } from "@ombrelay/foundation/files/refused-access";
import { errorCodeOf } from "@ombrelay/foundation/values/errors";
import type { PrintLimits } from "./limits.ts";
import { PrintRefusal, SENTENCES } from "./refusals.ts";

/** The file has gone, or something else has taken its place. */
const REPLACED_CODES = ["ENOENT", "ENOTDIR", "ELOOP", "ENXIO", "EISDIR"];

/**
 * What the web view can't draw, such as a TIFF, a camera's raw files, films and the PDFs of earlier
 * prints. They are often large, and would take the room of what the page does show.
 */
export const isUndrawable = (name: string): boolean =>
  /\.(?:pdf|tiff?|hei[cf]|ps[db]|xcf|ai|eps|indd|nef|nrw|cr[23w]|arw|dng|raf|orf|rw2|mp4|m4v|mov|avi|mkv)$/i.test(
    name,
  );

export type MayRead = (path: string) => Promise<boolean>;

export type Copied = { files: number; bytes: number };

/** Both paths are real paths. With `beside`, that page's folder is copied and `html` is put into it. */
export type Document = { html: string; beside?: string; mayRead: MayRead };

export async function copyDocument(document: Document, target: string, limits: PrintLimits) {
  const { html, beside, mayRead } = document;
  const copied = await copyDocumentFolder(dirname(beside ?? html), target, limits, mayRead);
  const page = join(target, basename(html));
  if (!beside && (await lookAt(page))) return copied;
  // A page whose name begins with a dot is not in the copy either.
  const isCopied = await copyJudgedFile({ root: dirname(html), path: html, target: page, mayRead });
  // Else the PDF would show the scheme's "Not found".
  if (!isCopied) throw new PrintRefusal(SENTENCES.notLoaded("the file changed or is gone"));
  return copied;
}

/**
 * Leaves out links, every name that begins with a dot, what the page can't show, and what can't be read,
 * which it may not even use. `root` is a real path.
 */
export async function copyDocumentFolder(
  root: string,
  targetRoot: string,
  limits: PrintLimits,
  mayRead: MayRead,
) {
  const copied: Copied = { files: 0, bytes: 0 };

  function count(size: number) {
    copied.files++;
    copied.bytes += size;
    if (copied.files <= limits.maxFiles && copied.bytes <= limits.maxBytes) return;
    throw new PrintRefusal(SENTENCES.largeFolder(limits));
  }

  async function copyLevel(folder: string, targetFolder: string, level: number) {
    await mkdir(targetFolder, { recursive: true, mode: 0o700 });
    const entries = await readdir(folder, { withFileTypes: true }).catch(unlessUnreadable);
    for (const entry of entries ?? []) {
      if (entry.name.startsWith(".")) continue;
      const [path, target] = [join(folder, entry.name), join(targetFolder, entry.name)];
      if (entry.isFile() && !isUndrawable(entry.name))
        await copyJudgedFile({ root, path, target, mayRead, count }).catch(unlessUnreadable);
      if (entry.isDirectory() && level < limits.maxDepth) await copyLevel(path, target, level + 1);
    }
  }

  await copyLevel(root, targetRoot, 0);
  return copied;
}

type FileCopy = {
  root: string;
  path: string;
  target: string;
  mayRead: MayRead;
  /** Called before any byte is copied; throws to refuse the file. */
  count?(size: number): void;
};

/** The agent can put a link in a file's place at any moment, so only the judged object is copied. */
async function copyJudgedFile({ root, path, target, mayRead, count }: FileCopy): Promise<boolean> {
  const judged = await lookAt(path);
  if (!judged?.isFile() || !(await mayRead(path).catch(() => false))) return false;
  await using file = await openWithoutFollowing(path).catch(unlessReplaced);
  if (!file) return false;
  const opened = await file.stat({ bigint: true });
  if (!isSameFile(opened, judged) || (await mismatchOf(file, opened, path, root))) return false;

  const size = Number(opened.size);
  count?.(size);
  // No more than was counted, should the file keep growing.
  const bytes = file.createReadStream({ end: Math.max(size - 1, 0) });
  try {
    await pipeline(bytes, createWriteStream(target));
  } catch (error) {
    await rm(target, { force: true });
    // A synced file may have to be fetched only now.
    naming(path)(error);
  }
  return true;
}

const lookAt = (path: string): Promise<BigIntStats | undefined> =>
  lstat(path, { bigint: true }).catch(unlessReplaced);

function unlessReplaced(error: unknown): undefined {
  if (!REPLACED_CODES.includes(errorCodeOf(error) ?? "")) throw error;
}

/** Another program may hold the file, or another user own it. */
function unlessUnreadable(error: unknown): undefined {
  const isHeld = errorCodeOf(error) === "EBUSY";
  if (!isHeld && !isRefusedAccess(error) && !isOnDriveAway(error)) unlessReplaced(error);
}
