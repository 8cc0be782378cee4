// The text copy of a stored attachment: started at its upload, and removed with it.
import { rm } from "node:fs/promises";
import { firstOf } from "@ombrelay/foundation/async/first-of";
import { digestOfFile } from "@ombrelay/foundation/files/digest";
import { entryAt } from "@ombrelay/foundation/files/look-up";
import { retryWhileBusy } from "@ombrelay/skills/retry-while-busy";
import type {
  Conversion,
  ConversionJob,
} from "../../agent/attachment-extractors/convert-inbox-file.ts";
import {
  convertOffThread,
  LIMIT_MS,
  turnsOf,
  WAIT_MS,
} from "../../agent/attachment-extractors/convert-off-thread.ts";
import { type CopyKind, kindOf } from "../../agent/attachment-extractors/copies/kinds.ts";
import { copyPlaceFor } from "../../agent/attachment-extractors/copies/places.ts";
import { walkTree } from "../files/walk.ts";

export type InboxTextCopyResult =
  Exclude<Conversion, { status: "not_needed" }> | { status: "pending"; kind: CopyKind };

/** Undefined for a file that gets no copy. Never throws. */
export async function makeInboxTextCopy(
  job: ConversionJob,
  waitMs = WAIT_MS,
): Promise<InboxTextCopyResult | undefined> {
  const kind = kindOf(job.name, job.mime);
  if (!kind) return undefined;
  const conversion = turnsOf(kind).run(() => convert(job, kind));
  const copy = await firstOf(conversion, { ms: waitMs });
  return copy?.status === "not_needed" ? undefined : (copy ?? { status: "pending", kind });
}

async function convert(job: ConversionJob, kind: CopyKind): Promise<Conversion | null> {
  const source = await sourceAt(job.original, kind);
  const conversion = await convertOffThread(job, { waitMs: LIMIT_MS });
  try {
    const wasRemoved = source && !(await entryAt(job.original));
    if (wasRemoved) await removeUnlessKept(source, job.directory);
  } catch (error) {
    console.error("[ombrelay-server] could not remove the text copy of a removed file:", error);
  }
  return conversion;
}

/** Removes the file, and its text copy in `directory` unless a chat keeps a file of the same bytes. */
export async function removeInboxFile(original: string, directory: string): Promise<void> {
  const source = await sourceAt(original, kindOf(original));
  await retryWhileBusy(() => rm(original));
  if (source) await removeUnlessKept(source, directory);
}

type Source = { kind: CopyKind; size: number | undefined; digest: string };

async function sourceAt(path: string, kind?: CopyKind): Promise<Source | undefined> {
  if (!kind) return undefined;
  const size = (await entryAt(path))?.size;
  const digest = await digestIfReadable(path);
  return digest === undefined ? undefined : { kind, size, digest };
}

async function removeUnlessKept({ kind, size, digest }: Source, directory: string) {
  for (const kept of await keptFiles(directory)) {
    if ((await entryAt(kept))?.size === size && (await digestIfReadable(kept)) === digest) return;
  }
  const copy = copyPlaceFor(directory, digest, kind);
  if (!(await entryAt(copy))) return;
  await retryWhileBusy(() => rm(copy, { recursive: true, force: true }));
}

const digestIfReadable = (path: string) => digestOfFile(path).catch(() => undefined);

/** The convertible files in the attachments folder and in the chats' folders directly below it. */
async function keptFiles(directory: string): Promise<string[]> {
  const files: string[] = [];
  await walkTree(directory, ({ kind, name, path, fullPath }) => {
    if (kind === "file" && kindOf(name)) files.push(fullPath);
    return !path.includes("/");
  }).catch(() => {}); // The file is removed already, so a closed folder is no failure.
  return files;
}
