// Points a read of a file that the engine can't read at its text copy: a PDF, Office or mail file, so
// that the model never gets its bytes, and a text in another encoding than UTF-8, so that the agent
// doesn't write it back with broken letters.
import { readFile } from "node:fs/promises";
import { basename, dirname } from "node:path";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { createRecent } from "@ombrelay/foundation/values/recent";
import { digestOf } from "@ombrelay/foundation/values/secrets";
import { textInUtf8 } from "@ombrelay/foundation/values/text-in-utf8";
import { textOf } from "@ombrelay/foundation/values/texts";
import { FILE_SESSION_MAX_FILE_BYTES } from "@ombrelay/types/limits";
import { shownName } from "@ombrelay/types/shown-text";
import {
  type CopyKind,
  kindOf,
  MAX_SOURCE_BYTES,
} from "../../agent/attachment-extractors/copies/kinds.ts";
import { removeOldCopies } from "../../agent/attachment-extractors/copies/old-copies.ts";
import {
  copyPlaceFor,
  makeFolderInInbox,
} from "../../agent/attachment-extractors/copies/places.ts";
import {
  reasonWithAdvice,
  type Unreadable,
  unreadable,
} from "../../agent/attachment-extractors/copies/unreadable.ts";
import { findOrConvert } from "../../agent/attachment-extractors/find-or-convert.ts";
import { writeInPlace } from "../../agent/attachment-extractors/write-in-place.ts";
import {
  attachmentsDirFor,
  documentCopiesDirFor,
  scratchDirFor,
} from "../../agent/environment/scratch-and-inbox.ts";
import { type FoundFile, fileVersion } from "../folder-guards/file-version.ts";
import type { GuardOptions } from "../folder-guards/folder-guard.ts";
import { outsideDocumentRefusal } from "../folder-guards/refusals.ts";
import { areaOf, areasFor } from "./areas.ts";
import type { PresentContext, PresentFeature } from "./feature.ts";

const MAX_REMEMBERED_COPIES = 1000;

const LOST_LETTERS =
  '\n\nWhere this shows "\ufffd", the file may hold a letter in another encoding than UTF-8. Do not guess it: read the file with a script in its own encoding before you use this text.';

/** The engine shows no more of a line, and a paragraph in a text file is often one line. */
const CUT_LINE = /^.{2000}/m;

/** Returns what the folder guard calls before a read, and what follows one. */
export function createDocumentReads({
  directory,
  env,
}: Pick<PresentContext, "directory" | "env">): Required<
  Pick<GuardOptions, "onOwnRead" | "onOutsideRead"> & Pick<PresentFeature, "afterCall" | "whenIdle">
> {
  const documentCopies = () => documentCopiesDirFor(directory, env);
  const isAttached = (path: string) =>
    areaOf(areasFor(directory, undefined, env), path) === "inbox";
  /** From a text copy, or the folder of a workbook's, to the file that it was made of. */
  const originals = createRecent<{ path: string; version?: string }>(MAX_REMEMBERED_COPIES);

  async function documentCopyOf(path: string, kind: CopyKind, size: number) {
    const refusal = (why: Unreadable) =>
      new Error(`${path} can't be read: ${reasonWithAdvice(why)}.`);
    if (size > MAX_SOURCE_BYTES[kind]) throw refusal(unreadable("too_large", kind));
    const folder = isAttached(path) ? attachmentsDirFor(directory, env) : documentCopies();
    const job = { original: path, name: basename(path), mime: "", directory: folder };
    const copy = await findOrConvert(kind, job, await readFile(path));
    if (!copy) throw refusal(unreadable("unavailable", kind));
    if (copy.status === "unreadable") throw refusal(copy);
    return copy.status === "ready" ? copy.path : undefined;
  }

  async function textCopyOf(path: string, { size, read }: FoundFile) {
    // The window shows no larger text either.
    if (size > FILE_SESSION_MAX_FILE_BYTES) return undefined;
    const bytes = await read(); // the engine has its own words for one that can't be read
    const text = bytes && textInUtf8(bytes);
    if (!text) return undefined;
    // Named by the file's place and not its bytes, so that a table that a script writes again and
    // again leaves one copy, and not one of each version.
    const copy = copyPlaceFor(documentCopies(), digestOf(path));
    await makeFolderInInbox(documentCopies(), documentCopies());
    await writeInPlace(copy, [text]);
    return copy;
  }

  return {
    async onOwnRead(path, { args, fileAt }) {
      const found = await fileAt(path);
      // The engine has its own words for a missing file, and lists a folder.
      if (!found?.isFile) return;
      const { version } = found;
      const kind = kindOf(path);
      const documentCopy = kind && (await documentCopyOf(path, kind, found.size));
      const copy = documentCopy ?? (await textCopyOf(path, found));
      if (!copy) return;
      fieldsOf(args)["filePath"] = copy;
      if (isAttached(path)) return;
      originals.set(kind === "xlsx" ? dirname(copy) : copy, { path, version });
    },

    /**
     * The chat now says that the agent read the copy. It would read that again after the member has
     * saved the file, and get the old text.
     */
    async afterCall({ tool, args }, output) {
      const read = tool === "read" ? textOf(fieldsOf(args)["filePath"]) : undefined;
      if (!read) return;
      if (CUT_LINE.test(output.text)) {
        output.text += `\n\nLines are cut after 2,000 characters. Get the rest from ${shownName(read)} with a command before you judge or rewrite this text.`;
      }
      const original = originals.get(read) ?? originals.get(dirname(read));
      if (!original) {
        // Of a file outside the chat's folders, or of a very large one, there is no copy in UTF-8.
        if (output.text.includes("\ufffd")) output.text += LOST_LETTERS;
        return;
      }
      const isOld = (await fileVersion(original.path)) !== original.version;
      // No order, since the member may have attached the same text, and mean it as it was.
      output.text += `\n\nThis text was copied from ${shownName(original.path)}${isOld ? ", which has changed since" : " and doesn't follow its changes"}. To see what that file says now, read the file itself again, not the copy.`;
    },

    /** Not during a turn, in which the agent may be about to read one of them. */
    whenIdle: () =>
      removeOldCopies(documentCopies()).catch((error) =>
        console.warn("[ombrelay-present] old text copies could not be removed", error),
      ),

    /** Nothing may be copied before the member's yes, and after it the engine finds no text. */
    onOutsideRead(path) {
      if (kindOf(path))
        throw new Error(outsideDocumentRefusal(path, scratchDirFor(directory, env)));
    },
  };
}
