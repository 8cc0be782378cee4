// The runtime loads a bridge script as one CommonJS file, never as TypeScript or as a module. So each
// `NAME.preload.ts` of the shell is bundled: by the build, or at the start of a run from sources.
import { globSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { replaceFileWhole } from "@ombrelay/foundation/files/private-files";
import { build } from "esbuild";

/** Writes `NAME.preload.cjs` into the folder. `define` holds the values that a build bakes in. */
export async function bundleBridgeScripts(outdir: string, define?: Record<string, string>) {
  const { outputFiles } = await build({
    entryPoints: globSync(join(import.meta.dirname, "../**/*.preload.ts")),
    entryNames: "[name]",
    outdir,
    outExtension: { ".js": ".cjs" },
    bundle: true,
    platform: "node",
    format: "cjs",
    external: ["electron"],
    define,
    write: false,
  });
  for (const { path, text } of outputFiles) {
    // Another run from the same sources may be loading the file at this moment.
    const isCurrent = text === (await readFile(path, "utf8").catch(() => undefined));
    if (!isCurrent) await replaceFileWhole(path, text, { mode: 0o644 });
  }
}
