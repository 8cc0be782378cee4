// What a build carries for published pages: the packages that the page compiler reads at run time,
// the console's library and SDK for local previews, and the fonts of a print.
import { cpSync } from "node:fs";
import { join } from "node:path";
import { cachedLibraryFolder, SDK_FOLDER } from "@ombrelay/page-library/folders";
import { printFontDirs, shippedFontFiles } from "../../apps/desktop/shell/print/fonts.ts";
import { BUNDLER_PACKAGE } from "../../apps/server/src/features/artifacts/pages/compiler/bundle.ts";
import { readKit } from "../../apps/server/src/features/artifacts/pages/compiler/kit.ts";
import { CSS_PACKAGES } from "../../apps/server/src/features/artifacts/pages/compiler/page-css.ts";
import { ALLOWED_ROOTS } from "../../apps/server/src/features/artifacts/pages/compiler/page-plugin.ts";
import { importsOf } from "../import-directions.ts";
import { DESKTOP } from "../start/places.ts";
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
  return shipPrintFonts(resources);
}

function shipPrintFonts(resourcesPath: string): string[] {
  const from = printFontDirs({ desktopRoot: DESKTOP });
  const to = printFontDirs({ desktopRoot: DESKTOP, resourcesPath });
  return shippedFontFiles().map(({ id, files }) => {
    for (const file of files) cpSync(join(from[id]!, file), join(to[id]!, file));
    return from[id]!;
  });
}
