// What a build carries for published pages: the packages that the page compiler reads at run time,
// and the console's library and SDK for local previews.
import { cpSync } from "node:fs";
import { join } from "node:path";
import { cachedLibraryFolder, SDK_FOLDER } from "@ombrelay/page-library/folders";
import { BUNDLER_PACKAGE } from "../../apps/server/src/features/artifacts/pages/compiler/bundle.ts";
import { readKit } from "../../apps/server/src/features/artifacts/pages/compiler/kit.ts";
import { CSS_PACKAGES } from "../../apps/server/src/features/artifacts/pages/compiler/page-css.ts";
import { ALLOWED_ROOTS } from "../../apps/server/src/features/artifacts/pages/compiler/page-plugin.ts";
import { importsOf } from "../import-directions.ts";
import { linkTree } from "./ship-packages.ts";

/** The packages that the compiler's worker looks for beside itself. */
export function pagePackages(): string[] {
  const ofKit = importsOf(Object.values(readKit()).join("\n"))
    .map(({ specifier }) => specifier)
    .filter((name) => !name.startsWith("@/"));
  return [BUNDLER_PACKAGE, ...CSS_PACKAGES, ...ALLOWED_ROOTS, ...ofKit];
}

/** Returns the folders of the packages that the legal notices must name. */
export async function shipPageResources(resources: string): Promise<string[]> {
  linkTree(await cachedLibraryFolder(), join(resources, "artifact-lib"));
  cpSync(SDK_FOLDER, join(resources, "artifact-sdk"), { recursive: true });
  return [];
}
