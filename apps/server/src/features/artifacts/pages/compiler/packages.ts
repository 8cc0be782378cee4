// Finds the installed packages and their files. The bundler's WebAssembly build has no file system.
import { existsSync, readFileSync, realpathSync } from "node:fs";
import { createRequire } from "node:module";
import { basename, dirname, join, relative, sep } from "node:path";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { exports as resolveExports } from "resolve.exports";

const PACKAGES_FOLDER = "node_modules";

export const readManifest = (folder: string) =>
  fieldsOf(JSON.parse(readFileSync(join(folder, "package.json"), "utf8")));

/** The package's name in an import path. */
export const packageRoot = (path: string) =>
  path.split("/", path.startsWith("@") ? 2 : 1).join("/");

/** Where a package is installed, as seen from a folder. */
export function packageDir(name: string, from: string): string | undefined {
  const beside = basename(from) === PACKAGES_FOLDER ? from : join(from, PACKAGES_FOLDER);
  if (existsSync(join(beside, name, "package.json"))) return join(beside, name);
  return dirname(from) === from ? undefined : packageDir(name, dirname(from));
}

/** The folder of the package that holds a file; both as the bundler writes paths. */
export function packageOfFile(path: string): string | undefined {
  const at = path.lastIndexOf(`${PACKAGES_FOLDER}/`);
  const start = at + PACKAGES_FOLDER.length + 1;
  return at < 0 ? undefined : path.slice(0, start) + packageRoot(path.slice(start));
}

/** The bundler knows only paths that begin with "/" and have no backslashes. */
export const toBundlerPath = (path: string) =>
  /^[a-z]:/i.test(path) ? `/${path.replaceAll("\\", "/")}` : path;

export const fromBundlerPath = (path: string) => path.replace(/^\/(?=[a-z]:)/i, "");

/** Node's own resolution: a main entry, an added extension or an index file. */
export const resolveFile = (path: string, from: string) =>
  createRequire(join(from, "importer.js")).resolve(path);

export type Packages = ReturnType<typeof createPackages>;

export function createPackages(serverFolder: string) {
  const manifests = new Map<string, Record<string, unknown>>();

  function manifestOf(folder: string) {
    const manifest = manifests.get(folder) ?? readManifest(folder);
    manifests.set(folder, manifest);
    return manifest;
  }

  function installed(name: string, from: string, asked = name) {
    const folder = packageDir(name, from);
    if (folder) return folder;
    throw new Error(`"${asked}" is not installed`);
  }

  return {
    serverFolder,
    manifestOf,

    /** The real folder of a package that the server carries. */
    folderOf: (name: string) => realpathSync(installed(name, serverFolder)),

    /** The real path of the file that an import names, in the package's build for browsers. */
    resolvePackage(path: string, from: string): string {
      const root = packageRoot(path);
      const folder = installed(root, from, path);
      const subPath = path.slice(root.length);
      const file = entryOf(manifestOf(folder), subPath);
      const target = join(folder, file ?? subPath);
      if (relative(folder, target).split(sep)[0] === "..") {
        throw new Error(`"${path}" is outside the ${root} package`);
      }
      return file && existsSync(target) ? realpathSync(target) : resolveFile(target, folder);
    },
  };
}

function entryOf(manifest: Record<string, unknown>, subPath: string): string | undefined {
  if (manifest.exports) {
    return resolveExports(manifest, `.${subPath}`, { browser: true, conditions: ["module"] })?.[0];
  }
  // `browser` may also be a map of single files to their replacements.
  const entries = subPath ? [] : [manifest.browser, manifest.module, manifest.main];
  return entries.find((entry) => typeof entry === "string");
}
