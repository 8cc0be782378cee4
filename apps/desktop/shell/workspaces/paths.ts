// The three forms of a folder's path: as a project is named, as another program stored it, and as
// two paths are compared.
import { resolve } from "node:path";
import { eventualRealPath, givenPath } from "@ombrelay/foundation/files/look-up";
import { withHome } from "@ombrelay/foundation/files/paths";
import { assertDriveAnswers } from "@ombrelay/foundation/files/patient-looks";
import { pathTextOf } from "@ombrelay/foundation/values/texts";

/** The path with "~" expanded. */
export const absoluteFolder = (path: string, home: string): string => resolve(withHome(path, home));

/**
 * A new project's folder as the app names it: absolute, and with its links followed. That goes for a
 * folder that doesn't exist yet too: a link on the way could lead into the app's own.
 */
export async function normalizeLocalWorkspacePath(path: string, home: string): Promise<string> {
  const folder = absoluteFolder(path.trimStart(), home);
  await assertDriveAnswers(folder);
  return eventualRealPath(await givenPath(folder));
}

/** A path that another program wrote into a file, without the long-path prefixes of Windows. */
export function normalizeRecoveredWorkspacePath(path: unknown, platform: NodeJS.Platform): string {
  const text = pathTextOf(path) ?? "";
  if (platform !== "win32") return text;
  return text
    .trimEnd()
    .replaceAll("/", "\\")
    .replace(/^\\\\\?\\UNC\\/i, "\\\\")
    .replace(/^\\\\\?\\/, "");
}

/** Equal for two paths of one folder. Only Linux tells folders apart by letter case alone. */
export function normalizeWorkspacePathKey(path: unknown, platform = process.platform): string {
  const text = pathTextOf(path);
  const key = text ? resolve(text).replaceAll("\\", "/") : "";
  return platform === "linux" ? key : key.toLowerCase();
}
