// What the folder layout is computed from: the same four inputs on every host.
import { APP_IDENTITY } from "../build/build-identity.ts";
import { pathRulesOf } from "../files/paths.ts";
import { type Environment, environmentValue } from "../process/environment-values.ts";

export type LayoutInput = {
  platform: NodeJS.Platform;
  env: Environment;
  /** The app data folder, unless a variable moves it. */
  userData: string;
  /** The member's home folder. */
  home: string;
};

export const PROD_APP_IDENTIFIER = APP_IDENTITY.appId;
/** A development run has data folders of its own. */
export const DEV_APP_IDENTIFIER = APP_IDENTITY.devAppId;

/**
 * Every variable that the layout reads. They only relocate state, so every build obeys them and a
 * release build keeps them in its environment.
 */
export const ROOTS_ENV_NAMES = [
  "APPDATA",
  "LOCALAPPDATA",
  "OPENCODE_CHANNEL",
  "OPENCODE_CONFIG_DIR",
  "OPENCODE_DB",
  "OPENCODE_DISABLE_CHANNEL_DB",
  "OMBRELAY_DATA_DIR",
  "OMBRELAY_DESKTOP_BOOTSTRAP_PATH",
  "OMBRELAY_CONTENT_ROOT",
  "OMBRELAY_COPY_SOURCE_USERDATA",
  "OMBRELAY_USERDATA", // the app data folder of a scratch run or a test copy
  "OMBRELAY_ENV_STORE",
  "OMBRELAY_MACHINE_ROOT",
  "OMBRELAY_RUNTIME_DB",
  "OMBRELAY_SERVER_CONFIG",
  "OMBRELAY_TOKEN_STORE",
  "XDG_CACHE_HOME",
  "XDG_CONFIG_HOME",
  "XDG_DATA_HOME",
  "XDG_STATE_HOME",
] as const;

export type RootsEnvName = (typeof ROOTS_ENV_NAMES)[number];

/** The path rules, the variables as the layout reads them, and the platform's own folders. */
export function readLayoutInput({ platform, env, home }: Omit<LayoutInput, "userData">) {
  const rules = pathRulesOf(platform);
  const set = (name: RootsEnvName) => environmentValue(env, name);
  return {
    ...rules,
    set,
    /** The file a variable names, made absolute. */
    fileSet(name: RootsEnvName) {
      const file = set(name);
      return file && rules.resolve(file);
    },
    /** Windows: what roams with the member's profile, and what stays on this computer. */
    roaming: set("APPDATA") ?? rules.join(home, "AppData", "Roaming"),
    local: set("LOCALAPPDATA") ?? rules.join(home, "AppData", "Local"),
    configHome: set("XDG_CONFIG_HOME") ?? rules.join(home, ".config"),
  };
}

/** The app data folder the desktop runtime gives an app id by default. */
export function defaultUserData({
  platform,
  env,
  home,
  identity = PROD_APP_IDENTIFIER,
}: Omit<LayoutInput, "userData"> & { identity?: string }): string {
  const { join, roaming, configHome } = readLayoutInput({ platform, env, home });
  if (platform === "darwin") return join(home, "Library", "Application Support", identity);
  return join(platform === "win32" ? roaming : configHome, identity);
}

/** The two configuration files the engine reads from a folder, in its reading order. */
export function opencodeConfigFilesIn(platform: NodeJS.Platform, dir: string) {
  const { join } = pathRulesOf(platform);
  return { configJsonc: join(dir, "opencode.jsonc"), configJson: join(dir, "opencode.json") };
}
