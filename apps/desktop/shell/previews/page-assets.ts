// The app's copies of what a published page loads from the console: the library and the page SDK.
// Each is read at its first use and then held.
import { readdir, readFile } from "node:fs/promises";
import { extname, join } from "node:path";
import { messageOf } from "@ombrelay/foundation/values/errors";
import { PAGE_SDK_PATH } from "@ombrelay/page-library/splice-sdk";

/**
 * One plain name after the version, beginning with a letter or digit. "/a/lib/v1/chart.js"
 * matches; "/a/lib/v1/../v2.js" doesn't, for its dots and second slash.
 */
const LIBRARY_PATH = /^\/a\/lib\/v\d+\/[A-Za-z0-9][\w.-]*$/;
const SCRIPT_TYPE = "text/javascript; charset=utf-8";
const LIBRARY_TYPES: Record<string, string> = {
  ".js": SCRIPT_TYPE,
  ".css": "text/css; charset=utf-8",
  ".json": "application/json; charset=utf-8",
  ".txt": "text/plain; charset=utf-8",
  ".woff2": "font/woff2",
};
/**
 * A request's path only picks a file name from this table, and is itself never joined to a folder.
 */
const SDK_FILES: Record<string, string> = {
  [PAGE_SDK_PATH]: "v2.js",
  "/a/sdk/claude-v1.js": "claude-v1.js",
};

export type AssetFolders = { libraryDir: string; sdkDir: string };
type Asset = { bytes: Uint8Array; type: string };

/**
 * Wider than what can be served: "/a/lib/x" passes here, then finds no asset, so it is answered as
 * not found and not with the page.
 */
export const isAssetPath = (path: string) => /^\/a\/(lib|sdk)\//.test(path);

/** Returns a function that finds the asset at a path. */
export function createPageAssets(findFolders: () => Promise<AssetFolders>) {
  let folders: Promise<AssetFolders> | undefined;
  let library: Promise<Map<string, Asset> | undefined> | undefined;
  const sdk = new Map<string, Promise<Asset | undefined>>();

  // A failure is logged and becomes undefined. Callers hold the resulting promise, so requests
  // that arrive together share one read, and a failed one isn't tried again.
  const readIn = <Read>(read: (found: AssetFolders) => Promise<Read>) =>
    (folders ??= findFolders()).then(read).catch(logUnreadable);

  return async (path: string): Promise<Asset | undefined> => {
    if (LIBRARY_PATH.test(path)) {
      library ??= readIn(({ libraryDir }) => readLibrary(libraryDir));
      return (await library)?.get(path);
    }
    const name = SDK_FILES[path];
    // The check for `name` keeps unknown paths from growing the map.
    if (name && !sdk.has(path))
      sdk.set(
        path,
        readIn(({ sdkDir }) => readScript(join(sdkDir, name))),
      );
    return sdk.get(path);
  };
}

const readScript = async (file: string) => ({ bytes: await readFile(file), type: SCRIPT_TYPE });

function logUnreadable(error: unknown): undefined {
  console.warn(`[preview] the page library could not be read: ${messageOf(error)}`);
}

/** By path. Only what a version's manifest names is read, and nothing outside its folder. */
async function readLibrary(folder: string) {
  const assets = new Map<string, Asset>();
  for (const version of (await readdir(folder)).filter((name) => /^v\d+$/.test(name))) {
    const offer = async (name: string, bytes?: Uint8Array) => {
      const [path, type] = [`/a/lib/${version}/${name}`, LIBRARY_TYPES[extname(name)]];
      // Skips a manifest's entry before anything is read: "../v2.js" fails the pattern, and an
      // extension without a type is left out.
      if (!type || !LIBRARY_PATH.test(path)) return;
      assets.set(path, { type, bytes: bytes ?? (await readFile(join(folder, version, name))) });
    };
    const manifest = await readFile(join(folder, version, "manifest.json"));
    const { files } = JSON.parse(manifest.toString()) as { files: { file: string }[] };
    for (const { file } of files) await offer(file);
    // Read whether listed or not. If it is missing, the whole library's read fails, not just this
    // version's.
    await offer("LICENSES.txt");
    // The bytes at hand are passed on, so the manifest is served as "index.json" without a second
    // read.
    await offer("index.json", manifest);
  }
  return assets;
}
