// The app's display name: the build's at the start, later the organisation's own.

import type { Environment } from "../process/environment-values.ts";
import { APP_IDENTITY } from "./build-identity.ts";
import { trustSwitch } from "./trust-switches.ts";

export const DEFAULT_BRAND_NAME = APP_IDENTITY.displayName;
export const DEV_SUFFIX = " - Dev";
export const MAX_APP_NAME_LENGTH = 64;

/** The value as one line of text; empty when it isn't a usable name. */
function cleanName(value: unknown): string {
  if (typeof value !== "string") return "";
  return value.replace(/[\s\p{Cc}]+/gu, " ").trim();
}

type StartNameOptions = {
  /** The brand name baked into the build. */
  baked?: unknown;
  env?: Environment;
  isDevMode?: boolean;
};

/** The name the app starts with. */
export function resolveAppName({ baked, env = {}, isDevMode = false }: StartNameOptions = {}) {
  const explicit = cleanName(trustSwitch.appName(env));
  if (explicit) return explicit;
  const name = cleanName(baked) || DEFAULT_BRAND_NAME;
  return isDevMode ? cleanName(name + DEV_SUFFIX) : name;
}

type NamedSurfaces = {
  /** The name from the start, used when there is no other. */
  fallbackName: string;
  platform: NodeJS.Platform;
  /** Whether the desktop runtime's own name for the app changes too. */
  renameApp: boolean;
  runtimeProcess: { title: string };
  app: { setName(name: string): void };
  applicationMenu: { setAppName(name: string): void };
  window?: { setTitle(title: string): void } | null;
};

/** Puts a brand name on every native surface that shows the app's name, and returns it. */
export function applyBrandAppName(requested: unknown, surfaces: NamedSurfaces): string {
  const { platform, renameApp, runtimeProcess, app, applicationMenu, window } = surfaces;
  const asked = String(requested ?? "").trim();
  const name = asked.slice(0, MAX_APP_NAME_LENGTH) || surfaces.fallbackName;
  // The menu is rebuilt from both of these, so they are set first.
  if (platform === "darwin") runtimeProcess.title = name;
  if (renameApp) app.setName(name);
  applicationMenu.setAppName(name);
  window?.setTitle(name);
  return name;
}
