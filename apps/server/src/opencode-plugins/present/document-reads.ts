// Points a read of a PDF, Office or mail file at its text copy, so that the model never gets its bytes.
import { readFile, stat } from "node:fs/promises";
import { basename } from "node:path";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { kindOf, MAX_SOURCE_BYTES } from "../../agent/attachment-extractors/copies/kinds.ts";
import { unreadable } from "../../agent/attachment-extractors/copies/unreadable.ts";
import { findOrConvert } from "../../agent/attachment-extractors/find-or-convert.ts";
import type { PresentContext } from "./feature.ts";
import { attachmentsDirFor } from "./scratch-and-inbox.ts";

/** Returns the folder guard's `onOwnRead`. */
export function createDocumentReads({ directory, env }: Pick<PresentContext, "directory" | "env">) {
  return async (path: string, args: unknown): Promise<void> => {
    const kind = kindOf(path);
    const found = kind && (await stat(path).catch(() => undefined));
    // The engine has its own words for a missing file, and lists a folder.
    if (!kind || !found?.isFile()) return;
    const refusal = ({ reason }: { reason: string }) =>
      new Error(`${path} can't be read: ${reason}.`);
    if (found.size > MAX_SOURCE_BYTES[kind]) throw refusal(unreadable("too_large", kind));
    const inbox = attachmentsDirFor(directory, env);
    const job = { original: path, name: basename(path), mime: "", directory: inbox };
    const copy = await findOrConvert(kind, job, await readFile(path));
    if (!copy) throw refusal(unreadable("unavailable", kind));
    if (copy.status === "not_needed") return;
    if (copy.status === "unreadable") throw refusal(copy);
    fieldsOf(args)["filePath"] = copy.path;
  };
}
