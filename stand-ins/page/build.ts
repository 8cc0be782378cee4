// Bundles the page. The result works from a web address and from a folder alike, so its scripts are
// classic ones: a browser refuses modules that come from a file address.
import { mkdir, readdir, readFile, writeFile } from "node:fs/promises";
import { basename, join } from "node:path";
import { build } from "esbuild";

const PUBLIC = join(import.meta.dirname, "public");

/** Returns the page's files by name. */
export async function buildPage(): Promise<Map<string, Uint8Array>> {
  const { outputFiles } = await build({
    absWorkingDir: import.meta.dirname,
    entryPoints: { page: "src/main.tsx", overlay: "src/overlay/overlay.ts" },
    outdir: "dist",
    write: false,
    bundle: true,
    format: "iife",
    jsx: "automatic",
    // Names stay as they are, so that an error's stack can be read.
    minifySyntax: true,
    define: { "process.env.NODE_ENV": '"production"' },
    loader: { ".woff2": "file" },
    logLevel: "silent",
  });
  const files = new Map(outputFiles.map(({ path, contents }) => [basename(path), contents]));
  for (const name of await readdir(PUBLIC)) files.set(name, await readFile(join(PUBLIC, name)));
  return files;
}

/** Writes the page into a folder, as a packaged app holds it. */
export async function writePage(folder: string): Promise<void> {
  const [files] = await Promise.all([buildPage(), mkdir(folder, { recursive: true })]);
  await Promise.all([...files].map(([name, bytes]) => writeFile(join(folder, name), bytes)));
}
