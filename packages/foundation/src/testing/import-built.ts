// Loads a module of this package as a build with the given settings ships it.
import { join } from "node:path";
import { buildSync } from "esbuild";
import { settingsToBake } from "../build/bake-build-settings.ts";
import type { Environment } from "../process/environment-values.ts";

export async function importBuilt<Module>(file: string, builderEnv: Environment): Promise<Module> {
  const { outputFiles } = buildSync({
    entryPoints: [join(import.meta.dirname, "..", file)],
    bundle: true,
    write: false,
    platform: "node",
    format: "esm",
    define: { __BUILD_SETTINGS__: JSON.stringify(JSON.stringify(settingsToBake(builderEnv))) },
  });
  const code = Buffer.from(outputFiles[0]!.contents).toString("base64");
  return import(`data:text/javascript;base64,${code}`);
}
