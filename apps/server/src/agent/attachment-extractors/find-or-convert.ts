// The text copy of a file for the engine's plugins. The engine's thread serves every chat, and a reader
// can hold its thread for seconds.
import type { Conversion, ConversionJob } from "./convert-inbox-file.ts";
import { convertOffThread, LIMIT_MS, turnsOf } from "./convert-off-thread.ts";
import { findExcelCopy, findTextCopy } from "./copies/find-copy.ts";
import type { CopyKind } from "./copies/kinds.ts";
import { excelCopyDirectoryFor, excelHeaderIn, textCopyPathFor } from "./copies/places.ts";

/**
 * Starts a worker only for a file that has no copy yet. `bytes` are those at `job.original`. Returns
 * null when the worker failed or took too long.
 */
export async function findOrConvert(
  kind: CopyKind,
  job: ConversionJob,
  bytes: Uint8Array,
): Promise<Conversion | null> {
  const { directory } = job;
  const found =
    kind === "xlsx"
      ? await findExcelCopy(excelHeaderIn(excelCopyDirectoryFor(directory, bytes)))
      : await findTextCopy(textCopyPathFor(directory, bytes));
  if (found) return { status: "ready", kind, ...found };
  return turnsOf(kind).run(() => convertOffThread(job, { waitMs: LIMIT_MS }));
}
