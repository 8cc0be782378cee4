// Checks what was written, and turns it into the bytes that are uploaded.
import { isUtf8 } from "node:buffer";
import { artifactError } from "./failures.ts";
import { lintPage } from "./pages/lint/lint-page.ts";
import type { PageInput } from "./pages/lint/read-page.ts";
import { type PageFile, preparePage } from "./pages/prepare-page.ts";

/** Throws when a visitor's input could run as code in the page. Returns the notes about the page. */
export function notesOn(written: PageInput): string[] {
  const findings = lintPage(written);
  if ("notes" in findings) return findings.notes;
  throw artifactError(400, "unsafe_html_write", findings.refusal);
}

export type SourceFile = Pick<PageFile, "kind" | "title"> & { path: string; bytes: Buffer };

/**
 * Compiles the files and rewrites their fonts, and returns each one's bytes by its path. A file with
 * nothing to change keeps its own. With `namesFile`, a compile error says which file it is about.
 */
export async function prepareFiles(files: readonly SourceFile[], { namesFile = false } = {}) {
  const written = files.map(({ kind, title, bytes }) => ({ kind, title, text: bytes.toString() }));
  const prepared = await preparePage(written);
  if ("error" in prepared) {
    throw notPublished(
      namesFile ? `${files[prepared.at]?.path}: ${prepared.error}` : prepared.error,
    );
  }
  return new Map(
    files.map(({ path, bytes }, at) => {
      const text = prepared.texts[at] ?? "";
      if (text === written[at]?.text) return [path, bytes];
      if (isUtf8(bytes)) return [path, Buffer.from(text)];
      // Decoding has replaced its letters, and the rewritten text would go up without them.
      throw notPublished(`${path} is not UTF-8 text. Save it as UTF-8 and publish it again.`);
    }),
  );
}

const notPublished = (why: string) => artifactError(400, "compile_failed", `Not published. ${why}`);
