// Lays out installed packages that are read as files at run time, and so can't be bundled.
import { copyFileSync, linkSync, mkdirSync, readdirSync, statSync } from "node:fs";
import { join, relative } from "node:path";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import {
  packageDir,
  readManifest,
} from "../../apps/server/src/features/artifacts/pages/compiler/packages.ts";
import { ROOT } from "../start/places.ts";

/** Source maps and typings, which are about half of the packages' size, and tests. */
const UNUSED = /^(?:node_modules|__tests__|tests?)$|\.(?:map|d\.[cm]?ts|test\.[cm]?[jt]sx?)$/;

/**
 * Puts the packages, as seen from the folder `from`, and all they depend on into `to/node_modules`.
 * Returns the folders that they came from.
 */
export function shipPackages(names: string[], from: string, to: string): string[] {
  const folders = new Set<string>();
  const add = (wanted: string[], seenFrom: string) => {
    for (const name of wanted.filter((one) => !one.startsWith("@types/"))) {
      // Of a native package's optional parts, only the one for this platform is installed.
      const folder = packageDir(name, seenFrom);
      if (folder) folders.add(folder);
    }
  };
  add(names, from);
  // The loop also visits the folders that it adds.
  for (const folder of folders) {
    const { dependencies, optionalDependencies, peerDependencies } = readManifest(folder);
    const lists = [dependencies, optionalDependencies, peerDependencies];
    add(
      lists.flatMap((list) => Object.keys(fieldsOf(list))),
      folder,
    );
    const place = relative(ROOT, folder);
    linkTree(folder, join(to, place.slice(place.indexOf("node_modules"))), UNUSED);
  }
  return [...folders];
}

/** Copies a file or a folder, by hard links where the file system has them, which is much faster. */
export function linkTree(from: string, to: string, leftOut?: RegExp): void {
  if (statSync(from).isDirectory()) {
    mkdirSync(to, { recursive: true });
    for (const name of readdirSync(from).filter((one) => !leftOut?.test(one))) {
      linkTree(join(from, name), join(to, name), leftOut);
    }
    return;
  }
  try {
    linkSync(from, to);
  } catch {
    copyFileSync(from, to);
  }
}
