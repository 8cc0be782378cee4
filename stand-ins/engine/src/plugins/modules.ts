/** Finds the module that a plugin entry of the configuration means, and loads it. */
import { execFile } from "node:child_process";
import { mkdir, readFile, stat } from "node:fs/promises";
import { isAbsolute, join, resolve } from "node:path";
import { fileURLToPath, pathToFileURL } from "node:url";
import { promisify } from "node:util";
import { placesOf } from "../setup/places.ts";
import type { Plugin } from "./hooks.ts";

/** The functions that the entry's module exports. */
export async function loadModule(spec: string, environment: NodeJS.ProcessEnv): Promise<Plugin[]> {
  const file = fileOf(spec) ?? (await installedPackage(spec, environment));
  const address = pathToFileURL(file);
  // A module that has changed since it was loaded counts as another one.
  address.searchParams.set("changed", `${(await stat(file)).mtimeMs}`);
  const exported = Object.entries(await import(address.href));
  const stranger = exported.find(([, value]) => typeof value !== "function");
  if (stranger) throw new Error(`its export "${stranger[0]}" is no function, so no plugin`);
  return [...new Set(exported.map(([, value]) => value as Plugin))];
}

function fileOf(spec: string) {
  if (spec.startsWith("file:")) return fileURLToPath(spec);
  return isAbsolute(spec) || /^\.\.?[\\/]/.test(spec) ? resolve(spec) : undefined;
}

/** "name@version" with the version left out where there is none; a scope's own "@" is part of the name. */
export function readPackageSpec(spec: string) {
  const at = spec.indexOf("@", 1);
  const [name, version] = at < 0 ? [spec, "latest"] : [spec.slice(0, at), spec.slice(at + 1)];
  const isPackage = /^(@[\w.-]+\/)?[\w][\w.-]*$/.test(name) && /^[\w.^~-][\w.+^~-]*$/.test(version);
  return isPackage ? { name, version } : undefined;
}

/** Downloads a plugin package once, into a folder of its own, and returns its entry file. */
async function installedPackage(spec: string, environment: NodeJS.ProcessEnv) {
  const wanted = readPackageSpec(spec);
  if (!wanted) throw new Error("it is neither a file nor a package");
  const { name, version } = wanted;
  const folder = join(placesOf(environment).cache, "packages", `${name}@${version}`);
  const home = join(folder, "node_modules", name);
  // Several folders may ask for the package at once.
  const download = downloads.get(folder) ?? install(wanted, folder, home, environment);
  downloads.set(folder, download);
  await download.finally(() => downloads.delete(folder));
  const about = JSON.parse(await readFile(join(home, "package.json"), "utf8"));
  const { exports, main = "index.js" } = about;
  return join(home, entryIn(exports?.["."] ?? exports) ?? main);
}

const downloads = new Map<string, Promise<void>>();

async function install(
  wanted: { name: string; version: string },
  folder: string,
  home: string,
  environment: NodeJS.ProcessEnv,
) {
  if (await stat(join(home, "package.json")).catch(() => undefined)) return;
  await mkdir(folder, { recursive: true });
  const quiet = ["--ignore-scripts", "--no-audit", "--no-fund", "--loglevel=error"];
  const args = ["install", "--prefix", ".", ...quiet, `${wanted.name}@${wanted.version}`];
  await promisify(execFile)("npm", args, {
    cwd: folder,
    env: environment,
    shell: process.platform === "win32", // npm is a script there; the package's name has been checked
  }).catch((error) => {
    throw new InstallFailure(wanted, error);
  });
}

function entryIn(exported: unknown): string | undefined {
  if (typeof exported !== "object" || exported === null) return exported as string | undefined;
  const { node, import: imported, default: usual } = exported as Record<string, unknown>;
  return entryIn(node ?? imported ?? usual);
}

/** Its message is what the app reads to tell the member which plugin is missing. */
export class InstallFailure extends Error {
  override name = "InstallFailure";

  constructor(
    { name, version }: { name: string; version: string },
    cause: Error & { stderr?: string },
  ) {
    const reason = cause.stderr?.trim() || cause.message;
    super(`Failed to install plugin ${name}@${version}: ${reason}`, { cause });
  }
}
