// The app's own plugins of the engine: which there are, in which order, and where their files lie.
import { existsSync } from "node:fs";
import { basename, join, sep } from "node:path";

/**
 * The engine runs their hooks in this order. The attached-files plugin must see an image before the
 * vision plugin replaces it with a description.
 */
const ENGINE_PLUGINS = [
  "ombrelay-browser",
  "ombrelay-extensions-preview",
  "ombrelay-capabilities-knowledge",
  "ombrelay-attached-files",
  "ombrelay-vision-prepass",
  "ombrelay-anthropic-adaptive-thinking",
  "ombrelay-anthropic-tool-schema",
  "ombrelay-brivane-session",
  "ombrelay-publish",
  "ombrelay-present",
  "ombrelay-pdf",
  "ombrelay-org-skills",
  "ombrelay-cloud-capability",
  "ombrelay-create-skill",
  "ombrelay-offer-report",
  "ombrelay-tool-definitions",
  "ombrelay-oauth-page",
] as const;

type EnginePluginName = (typeof ENGINE_PLUGINS)[number];

const IS_BUNDLED = !import.meta.filename.endsWith(".ts");

/**
 * The root folder of the server's modules. When run from sources, this file is two folders below
 * it.
 */
export const SERVER_MODULES = IS_BUNDLED
  ? import.meta.dirname
  : join(import.meta.dirname, "..", "..");

const ARCHIVE = "app.asar";

/** Where a packaged app keeps the engine's files, since the engine can't read the app's archive. */
function resourcesFolderOf(here: string): string | undefined {
  const folders = here.split(/[\\/]/);
  const archiveAt = folders.indexOf(ARCHIVE);
  if (archiveAt < 0) return undefined;
  const { resourcesPath = "" } = process as { resourcesPath?: string };
  const reported = resourcesPath.trim();
  if (reported && !reported.includes(ARCHIVE)) return reported;
  return folders.slice(0, archiveAt).join(sep);
}

/** A folder that is shipped beside the server's modules, or beside the archive that holds them. */
export const shippedFolder = (name: string, here: string): string =>
  join(resourcesFolderOf(here) ?? here, name);

export function ombrelayPluginPath(name: EnginePluginName, here = SERVER_MODULES): string {
  const isBuilt = IS_BUNDLED || resourcesFolderOf(here) !== undefined || basename(here) === "dist";
  return join(shippedFolder("opencode-plugins", here), `${name}${isBuilt ? ".js" : ".ts"}`);
}

/** Its folder is the one that the engine may load the app's plugins from. */
export const ombrelayExtensionsPreviewPluginPath = (): string =>
  ombrelayPluginPath("ombrelay-extensions-preview");

/** The files that the engine is given, in order. */
export const enginePluginFiles = (here?: string): string[] =>
  ENGINE_PLUGINS.map((name) => ombrelayPluginPath(name, here));

/**
 * Throws when a plugin file is missing. The engine would skip it and go on, and one of the plugins
 * keeps the agent in its folders.
 */
export function assertEnginePluginFiles(here?: string): void {
  const missing = enginePluginFiles(here).filter((file) => !existsSync(file));
  if (missing.length === 0) return;
  throw new Error(`The agent can't start without ${missing.join(", ")}. Install the app again.`);
}
