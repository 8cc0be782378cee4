import { mkdir, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { resolveRoots } from "@ombrelay/foundation/layout/folder-layout";

/** The app's folders, all of them below the test's own. */
export const rootsBelow = (folder: string) =>
  resolveRoots({
    platform: process.platform,
    env: {},
    home: join(folder, "home"),
    userData: join(folder, "app"),
  });

/** Writes a file with the folders that it needs, and returns its path. */
export async function write(path: string, text = ""): Promise<string> {
  await mkdir(dirname(path), { recursive: true });
  await writeFile(path, text);
  return path;
}
