// Keeps the app's own tokens and files out of connectors.
import { homedir } from "node:os";
import { dirname, resolve } from "node:path";
import { isOrLiesIn, withHome } from "@ombrelay/foundation/files/paths";
import { plenvoFolders, serverRoots } from "@ombrelay/foundation/layout/folder-layout";
import { ENGINE_SECRET_ENV_NAMES } from "../environment/engine-variables.ts";

/** In place of "{env:NAME}" and "{file:PATH}" the engine puts in what they name. */
export function asksForOwnSecret(configText: string): boolean {
  const references = [...configText.matchAll(/\{(env|file):\s*([^}]*?)\s*\}/gi)];
  if (references.length === 0) return false;
  const roots = serverRoots();
  const folder = dirname(roots.server.runtimeConfigFile);
  const own = plenvoFolders(roots).protected;
  return references.some(([, kind, name = ""]) => {
    if (kind?.toLowerCase() === "env") {
      return ENGINE_SECRET_ENV_NAMES.some((secret) => secret === name.toUpperCase());
    }
    const path = withHome(name.replaceAll("\\\\", "\\"), homedir());
    return own.some((root) => isOrLiesIn(root, resolve(folder, path)));
  });
}
