// The conversion of a file that is stored in the inbox. The server runs it only on a worker.
import { readFile, stat } from "node:fs/promises";
import { basename } from "node:path";
import type { SheetSize } from "./copies/excel-layout.ts";
import { type CopyKind, kindOf, MAX_SOURCE_BYTES } from "./copies/kinds.ts";
import { createTextCopies, ensureCopyOfKind } from "./copies/text-copies.ts";
import type { PageCount } from "./copies/text-layout.ts";
import { isTextNamedLikeMail, type Unreadable, unreadable } from "./copies/unreadable.ts";

export type ConversionJob = {
  /** The path of the stored file. */
  original: string;
  /** Its name as the member attached it. */
  name: string;
  mime: string;
  /** Where its text copy is put: a folder of an inbox. */
  directory: string;
};

type Ready = { status: "ready"; path: string } & (PageCount | { sheets: SheetSize[] });

/** A text file needs no copy, whatever its name says. */
export type Conversion = { kind: CopyKind } & (
  | Ready
  | ({ status: "unreadable" } & Unreadable)
  | { status: "not_needed" }
);

/** Returns null for a file of a kind that gets no copy. Never throws. */
export async function convertInboxFile(job: ConversionJob): Promise<Conversion | null> {
  const kind = kindOf(job.name, job.mime);
  if (!kind) return null;
  let bytes: Buffer;
  try {
    if ((await stat(job.original)).size > MAX_SOURCE_BYTES[kind]) {
      return { status: "unreadable", kind, ...unreadable("too_large", kind) };
    }
    bytes = await readFile(job.original);
  } catch {
    const reason = kind === "xlsx" ? unreadable("damaged", kind).reason : "damaged";
    return { status: "unreadable", kind, code: "damaged", reason };
  }
  const source = { bytes, filename: basename(job.name), directory: job.directory };
  const result = await ensureCopyOfKind(createTextCopies(), kind, source);
  if (!result.ok) {
    if (isTextNamedLikeMail(result.code, bytes, kind)) return { status: "not_needed", kind };
    return { status: "unreadable", kind, code: result.code, reason: result.reason };
  }
  const { ok: _ok, ...copy } = result;
  return { status: "ready", kind, ...copy };
}
