// Turns a page's files into what is uploaded and previewed: compiled, and with the library's fonts.
import { type CompileHost, createCompileHost } from "./compile-host.ts";
import { rewriteGoogleFonts } from "./fonts/rewrite-fonts.ts";

/** Only a component file ("jsx") uses the title. */
export type PageFile = { kind: "jsx" | "html" | "css"; text: string; title?: string };

/** One text for each file, or the compiler's sentence and the position of the file that failed. */
export type PreparedPage = { texts: string[] } | { error: string; at: number };

/** One for the process, so that at most one compiler is in memory. It starts at the first compile. */
const sharedHost = createCompileHost();

/** A file that needs nothing comes back with its text unchanged. */
export async function preparePage(
  files: readonly PageFile[],
  { compilePageOffThread }: CompileHost = sharedHost,
): Promise<PreparedPage> {
  const compiled: PageFile[] = [];
  for (const [at, { kind, text, title }] of files.entries()) {
    const result =
      kind === "css" ? undefined : await compilePageOffThread({ kind, code: text, title });
    if (result && "error" in result) return { error: result.error, at };
    compiled.push(result ? { kind: "html", text: result.html } : { kind, text });
  }
  return { texts: rewriteGoogleFonts(compiled) };
}
