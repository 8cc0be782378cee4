// Where every file of the app lives. The desktop calls `rootsOf` and the local server
// `serverRoots`; both compute the same layout, so the two programs agree on every path.

import type { Environment } from "../process/environment-values.ts";
import { homeFolder } from "../process/home-folder.ts";
import { resolveCopySource } from "./copy-source.ts";
import { defaultUserData, type LayoutInput, ROOTS_ENV_NAMES } from "./layout-input.ts";
import { resolveOwnLayout } from "./own-layout.ts";

export type { CopySource } from "./copy-source.ts";
export {
  DEV_APP_IDENTIFIER,
  defaultUserData,
  opencodeConfigFilesIn,
  PROD_APP_IDENTIFIER,
  ROOTS_ENV_NAMES,
} from "./layout-input.ts";
export { engineDbCandidatesIn, orchestratorDataDir } from "./older-layout.ts";
export {
  engineFoldersEnv,
  holdsPlenvoFolders,
  plenvoFolders,
  pluginEnv,
  shellRestoreEnv,
} from "./own-folders.ts";

export type RootsInput = LayoutInput;
export type Roots = ReturnType<typeof resolveRoots>;

/**
 * The whole layout. It only computes paths, without disk access; each writer creates its folders.
 */
export const resolveRoots = (input: RootsInput) =>
  Object.freeze({ ...resolveOwnLayout(input), copySource: resolveCopySource(input) });

/**
 * Only the desktop's files. Those under the machine root and the home are valid only if `home` is
 * given.
 */
export const desktopRoots = ({
  platform,
  userData,
  home = "",
}: Pick<RootsInput, "platform" | "userData"> & { home?: string }) =>
  resolveOwnLayout({ platform, env: {}, userData, home }).desktop;

type RunningApp = { getPath(name: "userData"): string };
const rootsByApp = new WeakMap<RunningApp, Roots>();

/**
 * The running desktop's layout. It is cached at the first call, so later variables change no path.
 */
export function rootsOf(app: RunningApp): Roots {
  const known = rootsByApp.get(app);
  if (known) return known;
  const roots = resolveRoots({
    platform: process.platform,
    env: process.env,
    userData: app.getPath("userData"),
    home: homeFolder(),
  });
  rootsByApp.set(app, roots);
  return roots;
}

type ServerRootsOptions = {
  env?: Environment;
  home?: string;
  platform?: NodeJS.Platform;
  /** The configuration file the server was started with. */
  configPath?: string;
};

/** The latest layouts, by everything that they are computed from. */
const serverLayouts = new Map<string, Roots>();
const MOST_LAYOUTS = 10;

/**
 * The layout as the local server sees it. Nearly every request asks for it. Inside the desktop the
 * environment names the desktop's folders only once the desktop has set them, so it is read each time.
 */
export function serverRoots(options: ServerRootsOptions = {}): Roots {
  const { env = process.env, home = homeFolder(), platform, configPath } = options;
  if (env !== process.env) return computeServerRoots(options);
  const variables = ROOTS_ENV_NAMES.map((name) => env[name]);
  const key = JSON.stringify([home, platform, configPath, variables]);
  const known = serverLayouts.get(key);
  if (known) return known;
  if (serverLayouts.size >= MOST_LAYOUTS) serverLayouts.clear();
  const roots = computeServerRoots(options);
  serverLayouts.set(key, roots);
  return roots;
}

function computeServerRoots({
  env = process.env,
  home = homeFolder(),
  platform = process.platform,
  configPath,
}: ServerRootsOptions): Roots {
  const userData = defaultUserData({ platform, env, home });
  if (!configPath?.trim()) return resolveRoots({ platform, env, userData, home });
  // Read by name, since a plain copy of a Windows environment has case-sensitive names.
  const moving = Object.fromEntries(ROOTS_ENV_NAMES.map((name) => [name, env[name]]));
  const started = { ...moving, OMBRELAY_SERVER_CONFIG: configPath };
  return resolveRoots({ platform, env: started, userData, home });
}
