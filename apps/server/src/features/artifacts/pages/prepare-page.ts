// Turns a page's files into what is uploaded and previewed: judged, compiled, and with the library's
// fonts. It runs on a worker, since a page may be large, or have thousands of files.
import { rewriteGoogleFonts } from "./fonts/rewrite-fonts.ts";
import { lintPage } from "./lint/lint-page.ts";
import { missingFilesNote } from "./lint/missing-files.ts";
import type { Compiled, PageJob, PageSource, PreparedPage } from "./page-source.ts";

type Needs = {
  compilePage(source: PageSource): Promise<Compiled>;
  /** Is called after each file. */
  onProgress?: () => void;
};

export async function preparePage(
  { files, publishedAs, published }: PageJob,
  { compilePage, onProgress }: Needs,
): Promise<PreparedPage> {
  const written = files.map(({ bytes: { buffer, byteOffset, length } }) =>
    Buffer.from(buffer, byteOffset, length).toString(),
  );
  const textsOf = (...kinds: string[]) =>
    written.filter((_, at) => kinds.includes(files[at]?.kind ?? ""));
  const pages = textsOf("html");
  const scripts = textsOf("js", "jsx");
  const findings = publishedAs
    ? lintPage({ pages, scripts, single: publishedAs === "page" })
    : { notes: [] };

  const compiled: { kind: string; text: string }[] = [];
  for (const [at, { kind, title }] of files.entries()) {
    const text = written[at] ?? "";
    const needsCompiler = kind === "html" || kind === "jsx";
    const result = needsCompiler ? await compilePage({ kind, code: text, title }) : { html: text };
    if ("error" in result) return { error: result.error, at };
    compiled.push({ kind: kind === "jsx" ? "html" : kind, text: result.html });
    onProgress?.();
  }
  // Only now: of a script with a syntax error the lint can't say what is wrong, and the compiler can.
  if ("refusal" in findings) return findings;

  const styled = compiled.filter(({ kind }) => kind !== "js");
  const rewritten = new Map(rewriteGoogleFonts(styled).map((text, at) => [styled[at], text]));
  const changed = new Map<number, Uint8Array>();
  for (const [at, file] of compiled.entries()) {
    const text = rewritten.get(file) ?? file.text;
    if (text !== written[at]) changed.set(at, new TextEncoder().encode(text));
  }
  const sources = files.map(({ kind, path = "" }, at) => ({ kind, path, text: written[at] ?? "" }));
  const missing = published && missingFilesNote(sources, published);
  return { changed, notes: [...(missing ? [missing] : []), ...findings.notes] };
}
