// Tells the runtime who the app is and where its data lives, and asks for the single-instance lock.

import { dirname, join } from "node:path";
import { withBoundedBody } from "@ombrelay/foundation/async/bounded-read";
import { APP_IDENTITY } from "@ombrelay/foundation/build/build-identity";
import { BUILD_BRAND_NAME } from "@ombrelay/foundation/build/build-settings";
import { resolveAppName } from "@ombrelay/foundation/build/display-name";
import { trustSwitch } from "@ombrelay/foundation/build/trust-switches";
import { requireFolder } from "@ombrelay/foundation/files/require-folder";
import { resolveRoots, rootsOf } from "@ombrelay/foundation/layout/folder-layout";
import { dropForeignFoldersEnv } from "@ombrelay/foundation/layout/own-folders";
import { isSwitchedOn } from "@ombrelay/foundation/process/app-variables";
import { homeFolder } from "@ombrelay/foundation/process/home-folder";
import { relaunchOptions } from "@ombrelay/foundation/process/relaunch-options";
import { app, net } from "electron";
import manifest from "../../package.json" with { type: "json" };
import { mendInheritedEnvironment } from "../system/inherited-environment.ts";

/** The facts of this run, which every wiring file may read. */
export type Launch = ReturnType<typeof beginLaunch>;

export function beginLaunch(mainFolder: string) {
  const { platform, env } = process;
  mendInheritedEnvironment(env, platform);
  const isDevMode = trustSwitch.devMode();
  const appName = resolveAppName({ baked: BUILD_BRAND_NAME, env, isDevMode });
  const appIdentifier =
    trustSwitch.appIdentifier() ?? (isDevMode ? APP_IDENTITY.devAppId : APP_IDENTITY.appId);

  app.setName(appName);
  if (platform === "win32") app.setAppUserModelId(appIdentifier);
  // Linux refuses it while no desktop entry names the app, as with most AppImages: a link opens nothing.
  const ownsLinkScheme =
    app.isPackaged &&
    !isSwitchedOn("OMBRELAY_NO_LINK_SCHEME", env) &&
    app.setAsDefaultProtocolClient(APP_IDENTITY.scheme);
  setAppDataFolder(appIdentifier);

  const desktopRoot = dirname(mainFolder);
  return {
    platform,
    env,
    isDevMode,
    evalProbesEnabled: isDevMode || trustSwitch.evalProbes(),
    appName,
    appIdentifier,
    ownsLinkScheme,
    /** What the app is called now: `appName`, until an organisation's brand replaces it. */
    display: { name: appName },
    // Unpackaged, the runtime may report its own version.
    version: app.isPackaged ? app.getVersion() : manifest.version,
    roots: rootsOf(app),
    /** The lock lies in the app data folder, and comes before any file there is opened. */
    hasInstanceLock: app.requestSingleInstanceLock(),
    mainFolder,
    desktopRoot,
    /** What ships beside the app's code. */
    resources: app.isPackaged ? process.resourcesPath : join(desktopRoot, "resources"),
    /**
     * For every call to the internet: it knows the system's proxy and certificates. It would also
     * keep cookies and responses, and use them for whoever signs in next. Every response is read
     * whole, so its size is bounded.
     */
    internetFetch: (async (input, init) => {
      const address = input instanceof URL ? input.href : input;
      const anonymous = { credentials: "omit", cache: "no-store" } as const;
      return withBoundedBody(await net.fetch(address, { ...anonymous, ...init }));
    }) as typeof fetch,
    relaunch() {
      app.relaunch(relaunchOptions());
      app.quit();
    },
  };
}

function setAppDataFolder(appIdentifier: string) {
  const { userData } = resolveRoots({
    platform: process.platform,
    env: process.env,
    home: homeFolder(),
    userData: join(app.getPath("appData"), appIdentifier),
  });
  dropForeignFoldersEnv(process.env, userData);
  requireFolder(userData);
  app.setPath("userData", userData);
}
