// The app's name, version and folders.
import { existsSync, mkdirSync, readFileSync, statSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, isAbsolute, join, resolve } from "node:path";
import type { App } from "electron";
import type { Settings } from "../settings.ts";

export type Manifest = { folder: string; main: string; name: string; version: string };

/** Reads the app that a folder with a package.json, or a main module by itself, stands for. */
export function readManifest(appPath: string): Manifest {
  const path = resolve(appPath);
  const isFolder = statSync(path).isDirectory();
  let folder = isFolder ? path : dirname(path);
  // Climbs to the nearest folder with a package.json. At the root, dirname returns its own
  // argument, which ends the search.
  while (!existsSync(join(folder, "package.json")) && dirname(folder) !== folder) {
    folder = dirname(folder);
  }
  const file = join(folder, "package.json");
  const fields = existsSync(file) ? JSON.parse(readFileSync(file, "utf8")) : {};
  // Without any package.json, folder is the path's parent and not the root where the climb ended.
  return {
    folder: existsSync(file) ? folder : dirname(path),
    main: isFolder ? join(path, fields.main ?? "index.js") : path,
    name: fields.productName ?? fields.name ?? "App",
    version: fields.version ?? "0.0.0",
  };
}

const APP_DATA: Partial<Record<NodeJS.Platform, string>> = {
  darwin: "Library/Application Support",
  win32: "AppData/Roaming",
};
const MEMBER_FOLDERS = ["Desktop", "Documents", "Downloads", "Music", "Pictures", "Videos"];

/**
 * The getter, both setters and the paths below share the variable name, so a rename also moves
 * userData and the usual logs folder, unless setPath has fixed them.
 */
export function identityMembers(manifest: Manifest, { home, packaged = false }: Settings) {
  let name = manifest.name;
  const chosen = new Map<string, string>();

  // A path set by the app wins over the usual one. Dependent keys ask getPath again, so setting
  // appData moves userData, and with it sessionData. The usual logs folder and the member folders
  // are created when asked for; the others are only named.
  function getPath(key: string): string {
    const known = chosen.get(key);
    if (known) return known;
    if (key === "home") return home;
    if (key === "temp") return tmpdir();
    if (key === "exe" || key === "module") return process.execPath;
    if (key === "appData") return join(home, APP_DATA[process.platform] ?? ".config");
    if (key === "userData") return join(getPath("appData"), name);
    if (key === "sessionData") return getPath("userData");
    if (key === "logs") return made(usualLogs());
    // Keys are lowercase: downloads gives the Downloads folder in home, while Downloads itself
    // matches nothing and throws.
    const folder = MEMBER_FOLDERS.find((candidate) => candidate.toLowerCase() === key);
    if (!folder) throw new Error(`Failed to get '${key}' path`);
    return made(join(home, folder));
  }

  function setPath(key: string, path: string) {
    if (!isAbsolute(path)) throw new Error("Path must be absolute");
    chosen.set(key, path);
  }

  const usualLogs = () =>
    process.platform === "darwin"
      ? join(home, "Library/Logs", name)
      : join(getPath("userData"), "logs");

  return {
    isPackaged: packaged,
    get name() {
      return name;
    },
    set name(value) {
      name = value;
    },
    getName: () => name,
    setName(value) {
      name = value;
    },
    getVersion: () => manifest.version,
    getAppPath: () => manifest.folder,
    getLocale: () => Intl.DateTimeFormat().resolvedOptions().locale,
    getPath,
    setPath,
    // Without a path this fixes the usual folder as it is now, so a later rename no longer moves
    // the logs.
    setAppLogsPath: (path) => setPath("logs", path ?? usualLogs()),
  } satisfies Partial<App>;
}

/**
 * With recursive, a folder that already exists is no error, so repeated calls are fine.
 */
function made(folder: string): string {
  mkdirSync(folder, { recursive: true });
  return folder;
}
