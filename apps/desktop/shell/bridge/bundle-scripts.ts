// The runtime loads a bridge script as one CommonJS file, never as TypeScript or as a module. So each
// `NAME.preload.ts` of the shell is bundled: by the build, or at the start of a run from sources.
import { globSync } from "node:fs";
import { join } from "node:path";
import { build } from "esbuild";

/** Writes `NAME.preload.cjs` into the folder. `define` holds the values that a build bakes in. */
export async function bundleBridgeScripts(outdir: string, define?: Record<string, string>) {
  await build({
    entryPoints: globSync(join(import.meta.dirname, "../**/*.preload.ts")),
    entryNames: "[name]",
    outdir,
    outExtension: { ".js": ".cjs" },
    bundle: true,
    platform: "node",
    format: "cjs",
    external: ["electron"],
    define,
    logLevel: "warning",
  });
}
