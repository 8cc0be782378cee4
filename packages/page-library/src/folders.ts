// The library and the SDK as folders on disk, in the form that the app's previews read.
import { createHash } from "node:crypto";
import { existsSync } from "node:fs";
import { mkdir, mkdtemp, readFile, rename, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { cacheFolder } from "@ombrelay/foundation/files/development-cache";
import { LIBRARY_VERSION, libraryFiles } from "./library.ts";

const PACKAGE = join(import.meta.dirname, "..");
const INPUTS = ["package.json", "data.md", "src/library.ts", "src/fonts.ts"];

/** Holds "v2.js" and "claude-v1.js". */
export const SDK_FOLDER = join(PACKAGE, "sdk");

/** Writes the library into a folder named for its version, inside `folder`. */
async function writeLibrary(folder: string): Promise<void> {
  const version = join(folder, LIBRARY_VERSION);
  await mkdir(version, { recursive: true });
  for (const [name, content] of libraryFiles()) await writeFile(join(version, name), content());
}

/** A folder with the library, written at the first call after the library has changed. */
export async function cachedLibraryFolder(): Promise<string> {
  const inputs = await Promise.all(INPUTS.map((file) => readFile(join(PACKAGE, file))));
  const cache = cacheFolder("page-library");
  const folder = join(cache, createHash("sha256").update(Buffer.concat(inputs)).digest("hex"));
  if (existsSync(folder)) return folder;
  const staging = await mkdtemp(join(cache, "writing-"));
  try {
    await writeLibrary(staging);
    await rename(staging, folder).catch((error) => {
      if (!existsSync(folder)) throw error; // otherwise another run was faster
    });
  } finally {
    await rm(staging, { recursive: true, force: true });
  }
  return folder;
}
