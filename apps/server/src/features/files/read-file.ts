// Reads a file below a root. Every decision is made on the opened file, since its name may lead
// elsewhere a moment later.
import { isUtf8 } from "node:buffer";
import type { Stats } from "node:fs";
import type { FileHandle } from "node:fs/promises";
import { join, posix } from "node:path";
import { naming } from "@ombrelay/foundation/files/look-up";
import { decodeIn, otherEncodingOf } from "@ombrelay/foundation/values/text-in-utf8";
import { createResponse } from "../../core/http/answers.ts";
import { ApiError } from "../../core/http/errors.ts";
import type { HttpResponse } from "../../core/http/messages.ts";
import {
  missingMessage,
  openInside,
  resolveRealReadPath,
} from "../../core/real-paths/real-paths.ts";
import { assertWithinLimit } from "./file-state.ts";

export type OpenedFile = { handle: FileHandle; stats: Stats };

export const fileNotFound = async (root: string) =>
  new ApiError(404, "file_not_found", await missingMessage(root, "File not found"));

/** Undefined when no regular file is there. The caller closes the handle. */
export async function openFile(root: string, path: string): Promise<OpenedFile | undefined> {
  const handle = await openInside(root, await resolveRealReadPath(root, path));
  if (!handle) return undefined;
  let stats: Stats | undefined;
  try {
    stats = await handle.stat();
    return stats.isFile() ? { handle, stats } : undefined;
  } finally {
    if (!stats?.isFile()) await handle.close();
  }
}

/** Throws 404 for a missing file and 413 for one over the limit. */
export async function readWholeFile(root: string, path: string) {
  const file = await openFile(root, path);
  if (!file) throw await fileNotFound(root);
  await using handle = file.handle;
  assertWithinLimit(file.stats.size);
  // A synced file may have to be fetched only now.
  const bytes = await handle.readFile().catch(naming(join(root, path)));
  return { bytes, stats: file.stats };
}

/** Text that is not UTF-8 can be shown, but saving it would rewrite every character outside ASCII. */
export function decodeText(bytes: Buffer): { content: string; editable: boolean } {
  // Unlike TextDecoder, `toString` keeps a byte-order mark, so that a save writes it back.
  if (isUtf8(bytes)) return { content: bytes.toString("utf8"), editable: true };
  return { content: decodeIn(otherEncodingOf(bytes) ?? "utf-8", bytes), editable: false };
}

type Disposition = "attachment" | "inline";

/** Streams the file and closes it. */
export async function fileResponse(
  { handle, stats }: OpenedFile,
  { path, type, disposition }: { path: string; type: string; disposition: Disposition },
): Promise<HttpResponse> {
  const headers = {
    "Content-Type": type,
    "Content-Length": String(stats.size),
    "Content-Disposition": contentDisposition(disposition, posix.basename(path)),
  };
  if (stats.size === 0) await handle.close();
  // With `end`, a file that grows meanwhile can't outrun the declared length.
  const content = stats.size === 0 ? "" : handle.createReadStream({ end: stats.size - 1 });
  return createResponse({ headers, content });
}

/** `filename*` comes first, because the window takes the first name it finds. */
function contentDisposition(disposition: Disposition, name: string): string {
  const encoded = encodeURIComponent(name.toWellFormed()).replace(
    /['()*]/g,
    (character) => `%${character.charCodeAt(0).toString(16).toUpperCase()}`,
  );
  const ascii = name.replace(/[^\x20-\x7e]|["\\]/gu, "_");
  return `${disposition}; filename*=UTF-8''${encoded}; filename="${ascii}"`;
}
