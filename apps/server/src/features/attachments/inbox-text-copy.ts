// The text copy of a stored attachment: started at its upload, and removed with it.
import { rm } from "node:fs/promises";
import { firstOf } from "@ombrelay/foundation/async/first-of";
import { createJobQueue } from "@ombrelay/foundation/async/job-queue";
import { digestOfFile } from "@ombrelay/foundation/files/digest";
import type {
  Conversion,
  ConversionJob,
} from "../../agent/attachment-extractors/convert-inbox-file.ts";
import {
  convertOffThread,
  LIMIT_MS,
  WAIT_MS,
} from "../../agent/attachment-extractors/convert-off-thread.ts";
import { type CopyKind, kindOf } from "../../agent/attachment-extractors/copies/kinds.ts";
import { copyPlaceFor } from "../../agent/attachment-extractors/copies/places.ts";
import { accessibleEntryAt } from "../files/file-state.ts";
import { walkTree } from "../files/walk.ts";

// A member may attach forty files at once, whose workers would together take gigabytes. A PDF is held
// to the growth of the whole process's memory, so it would then be refused as too large.
const pdfs = createJobQueue();
const others = createJobQueue();

export type InboxTextCopyResult = Conversion | { status: "pending"; kind: CopyKind };

/** Undefined for a kind of file that gets no copy. Never throws. */
export async function makeInboxTextCopy(
  job: ConversionJob,
  waitMs = WAIT_MS,
): Promise<InboxTextCopyResult | undefined> {
  const kind = kindOf(job.name, job.mime);
  if (!kind) return undefined;
  const queue = kind === "pdf" ? pdfs : others;
  const conversion = queue.run(() => convertOffThread(job, { waitMs: LIMIT_MS }));
  return (await firstOf(conversion, { ms: waitMs })) ?? { status: "pending", kind };
}

/** Removes the file, and its text copy in `directory` unless a chat keeps a file of the same bytes. */
export async function removeInboxFile(original: string, directory: string): Promise<void> {
  const kind = kindOf(original);
  const size = (await accessibleEntryAt(original))?.size;
  const digest = kind && (await digestIfReadable(original));
  await rm(original);
  if (!kind || !digest) return;
  for (const kept of await keptFiles(directory)) {
    if ((await accessibleEntryAt(kept))?.size === size && (await digestIfReadable(kept)) === digest)
      return;
  }
  const copy = copyPlaceFor(directory, digest, kind);
  if (await accessibleEntryAt(copy)) await rm(copy, { recursive: true, force: true });
}

const digestIfReadable = (path: string) => digestOfFile(path).catch(() => undefined);

/** The convertible files in the attachments folder and in the chats' folders directly below it. */
async function keptFiles(directory: string): Promise<string[]> {
  const files: string[] = [];
  await walkTree(directory, ({ kind, name, path, fullPath }) => {
    if (kind === "file" && kindOf(name)) files.push(fullPath);
    return !path.includes("/");
  });
  return files;
}
