// What a build carries for published pages: the packages that the page compiler reads at run time,
// and the console's library and SDK for local previews.
import { copyFileSync, cpSync, linkSync, mkdirSync, readdirSync } from "node:fs";
import { join } from "node:path";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { cachedLibraryFolder, SDK_FOLDER } from "@ombrelay/page-library/folders";
import { BUNDLER_PACKAGE } from "../apps/server/src/features/artifacts/pages/compiler/bundle.ts";
import { readKit } from "../apps/server/src/features/artifacts/pages/compiler/kit.ts";
import {
  packageDir,
  readManifest,
} from "../apps/server/src/features/artifacts/pages/compiler/packages.ts";
import { CSS_PACKAGES } from "../apps/server/src/features/artifacts/pages/compiler/page-css.ts";
import { ALLOWED_ROOTS } from "../apps/server/src/features/artifacts/pages/compiler/page-plugin.ts";
import { importsOf } from "./import-directions.ts";

/** Source maps and typings, which are about half of the packages' size. */
const UNUSED = /\.(?:map|d\.[cm]?ts)$/;

/** Lays the packages out under `dist`, where the compiler's worker finds them beside itself. */
export function shipPagePackages(serverFolder: string, dist: string): void {
  const ofKit = importsOf(Object.values(readKit()).join("\n"))
    .map(({ specifier }) => specifier)
    .filter((name) => !name.startsWith("@/"));
  const folders = new Set<string>();
  const add = (names: string[], from: string) => {
    for (const name of names.filter((one) => !one.startsWith("@types/"))) {
      const folder = packageDir(name, from);
      if (folder) folders.add(folder);
    }
  };
  add([BUNDLER_PACKAGE, ...CSS_PACKAGES, ...ALLOWED_ROOTS, ...ofKit], serverFolder);
  // The loop also visits the folders that it adds.
  for (const folder of folders) {
    const { dependencies, peerDependencies } = readManifest(folder);
    add(Object.keys({ ...fieldsOf(dependencies), ...fieldsOf(peerDependencies) }), folder);
    linkFolder(folder, join(dist, folder.slice(folder.indexOf("node_modules"))));
  }
}

export async function shipPageLibrary(resources: string): Promise<void> {
  linkFolder(await cachedLibraryFolder(), join(resources, "artifact-lib"));
  cpSync(SDK_FOLDER, join(resources, "artifact-sdk"), { recursive: true });
}

/** Hard links, which are much faster than copies, where the file system has them. */
function linkFolder(from: string, to: string): void {
  mkdirSync(to, { recursive: true });
  for (const entry of readdirSync(from, { withFileTypes: true })) {
    if (entry.name === "node_modules" || UNUSED.test(entry.name)) continue;
    const place = entry.isDirectory() ? linkFolder : linkOrCopy;
    place(join(from, entry.name), join(to, entry.name));
  }
}

function linkOrCopy(from: string, to: string): void {
  try {
    linkSync(from, to);
  } catch {
    copyFileSync(from, to);
  }
}
