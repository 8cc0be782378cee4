// Checks what was written, and turns it into the bytes that are uploaded.
import { isUtf8 } from "node:buffer";
import { artifactError } from "./failures.ts";
import { preparePageOffThread } from "./pages/compile-host.ts";
import type { PageFile, PageJob } from "./pages/page-source.ts";

export type SourceFile = PageFile & { path: string };

/**
 * Returns the bytes of each file that publishing changes, by its path, and the notes about the page.
 * Throws when a visitor's input could run as code in the page, and when it can't be compiled.
 */
export async function prepareFiles(
  files: readonly SourceFile[],
  publishedAs: NonNullable<PageJob["publishedAs"]>,
  published?: PageJob["published"],
) {
  const job = { files, publishedAs, ...(published && { published }) };
  const prepared = await preparePageOffThread(job);
  if ("refusal" in prepared) throw artifactError(400, "unsafe_html_write", prepared.refusal);
  if ("error" in prepared) {
    const file = publishedAs === "folder" && files[prepared.at ?? -1];
    throw notPublished(file ? `${file.path}: ${prepared.error}` : prepared.error);
  }
  const changed = new Map<string, Buffer>();
  for (const [at, bytes] of prepared.changed) {
    const { path = "", bytes: written = bytes } = files[at] ?? {};
    // Decoding has replaced its letters, and the rewritten text would go up without them.
    if (!isUtf8(written)) {
      throw notPublished(`${path} is not UTF-8 text. Save it as UTF-8 and publish it again.`);
    }
    changed.set(path, Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length));
  }
  return { changed, notes: prepared.notes };
}

const notPublished = (why: string) => artifactError(400, "compile_failed", `Not published. ${why}`);
