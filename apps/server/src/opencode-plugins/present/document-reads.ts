// Points a read of a PDF, Office or mail file at its text copy, so that the model never gets its bytes.
import { readFile, stat } from "node:fs/promises";
import { basename } from "node:path";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { kindOf, MAX_SOURCE_BYTES } from "../../agent/attachment-extractors/copies/kinds.ts";
import {
  ensureCopyOfKind,
  type TextCopies,
} from "../../agent/attachment-extractors/copies/text-copies.ts";
import {
  isTextNamedLikeMail,
  unreadable,
} from "../../agent/attachment-extractors/copies/unreadable.ts";
import type { PresentContext } from "./feature.ts";
import { attachmentsDirFor } from "./scratch-and-inbox.ts";

/** Returns the folder guard's `onOwnRead`. */
export function createDocumentReads(
  { directory, env }: Pick<PresentContext, "directory" | "env">,
  copies: TextCopies,
) {
  return async (path: string, args: unknown): Promise<void> => {
    const kind = kindOf(path);
    const found = kind && (await stat(path).catch(() => undefined));
    // The engine has its own words for a missing file, and lists a folder.
    if (!kind || !found?.isFile()) return;
    const refusal = ({ reason }: { reason: string }) =>
      new Error(`${path} can't be read: ${reason}.`);
    if (found.size > MAX_SOURCE_BYTES[kind]) throw refusal(unreadable("too_large", kind));
    const bytes = await readFile(path);
    const copy = await ensureCopyOfKind(copies, kind, {
      bytes,
      filename: basename(path),
      directory: attachmentsDirFor(directory, env),
    });
    if (!copy.ok && isTextNamedLikeMail(copy.code, bytes, kind)) return;
    if (!copy.ok) throw refusal(copy);
    fieldsOf(args)["filePath"] = copy.path;
  };
}
