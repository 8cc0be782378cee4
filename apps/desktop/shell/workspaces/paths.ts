// The three forms of a folder's path: as a project is named, as another program stored it, and as
// two paths are compared.
import { realpath } from "node:fs/promises";
import { basename, dirname, join, resolve } from "node:path";
import { nonBlank } from "@ombrelay/foundation/values/texts";

/** A project's folder as the app names it: "~" expanded, absolute, and with its links followed. */
export function normalizeLocalWorkspacePath(path: string, home: string): Promise<string> {
  const text = path.trim();
  return realPathToBe(resolve(/^~(?:$|[\\/])/.test(text) ? join(home, text.slice(2)) : text));
}

/**
 * Of a folder that doesn't exist yet, the real path it will have once it is made. The server names
 * it by that path, and a link on the way could lead into the app's own folders.
 */
async function realPathToBe(path: string): Promise<string> {
  try {
    return await realpath(path);
  } catch {
    const parent = dirname(path);
    return parent === path ? path : join(await realPathToBe(parent), basename(path));
  }
}

/** A path that another program wrote into a file, without the long-path prefixes of Windows. */
export function normalizeRecoveredWorkspacePath(path: unknown, platform: NodeJS.Platform): string {
  const text = nonBlank(path) ?? "";
  if (platform !== "win32") return text;
  return text
    .replaceAll("/", "\\")
    .replace(/^\\\\\?\\UNC\\/i, "\\\\")
    .replace(/^\\\\\?\\/, "");
}

/** Equal for two paths of one folder. It ignores letter case on every system. */
export function normalizeWorkspacePathKey(path: unknown): string {
  const text = nonBlank(path);
  return text ? resolve(text).replaceAll("\\", "/").toLowerCase() : "";
}
