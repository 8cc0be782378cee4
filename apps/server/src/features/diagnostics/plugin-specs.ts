// Names the engine's plugins without their folders or addresses, and compares two spellings of one.
import { isAbsolute } from "node:path";
import { pathToFileURL } from "node:url";
import { REDACTED, safeText } from "./safe-text.ts";

const DRIVE_PATH = /^[A-Za-z]:[\\/]/;
const URL_START = /^([A-Za-z][A-Za-z0-9+.-]*:|\/\/)/;

export function pluginLabel(written: string): string | undefined {
  const spec = written.trim();
  const isUrl = !DRIVE_PATH.test(spec) && URL_START.test(spec);
  const isPackage = spec.startsWith("@") || (!isUrl && !/[\\/]/.test(spec));
  if (isPackage) return safeText(withoutVersion(spec), 160) || undefined;

  const path = isUrl ? pathOfUrl(spec) : spec;
  if (path === undefined) return REDACTED;
  const file = path.split(/[\\/]/).at(-1) ?? "";
  const extensionAt = file.lastIndexOf(".");
  return safeText(extensionAt > 0 ? file.slice(0, extensionAt) : file, 160) || undefined;
}

function withoutVersion(spec: string): string {
  const versionAt = spec.indexOf("@", 1);
  return versionAt < 0 ? spec : spec.slice(0, versionAt);
}

/** Undefined where the last piece could be user information or a query rather than a file name. */
function pathOfUrl(spec: string): string | undefined {
  const url = URL.parse(spec.startsWith("//") ? `https:${spec}` : spec);
  const isHierarchical = /^([^:]+:)?\/\//.test(spec) || url?.protocol === "file:";
  if (!url?.pathname || !isHierarchical || url.pathname.endsWith("/")) return undefined;
  try {
    return decodeURIComponent(url.pathname);
  } catch {
    return undefined;
  }
}

/** The engine reports a plugin that was given as a path by that path's file URL. */
export function pluginSpecIdentity(spec: string): string {
  if (spec.startsWith("file://")) return URL.parse(spec)?.href ?? spec;
  if (DRIVE_PATH.test(spec)) return pathToFileURL(spec, { windows: true }).href;
  return isAbsolute(spec) ? pathToFileURL(spec).href : spec;
}
