// Updates, the move into Applications that they need on macOS, and the processor notice.

import { execFile } from "node:child_process";
import { machine } from "node:os";
import { promisify } from "node:util";
import { APP_IDENTITY } from "@ombrelay/foundation/build/build-identity";
import { LINUX_RELEASE_KEY } from "@ombrelay/foundation/build/build-settings";
import { trustSwitch } from "@ombrelay/foundation/build/trust-switches";
import { appVariable } from "@ombrelay/foundation/process/app-variables";
import { messageOf } from "@ombrelay/foundation/values/errors";
import { app, dialog } from "electron";
import { spawnDetached } from "../system/spawn-detached.ts";
import { verifyAppImageUpdate } from "../updater/appimage-signature.ts";
import { resolveArchitectureInfo } from "../updater/architecture.ts";
import { loadUpdateClient } from "../updater/client.ts";
import { createFeeds, resolveUpdaterConfig } from "../updater/feeds.ts";
import { createInstallAgent } from "../updater/install-agent.ts";
import { relaunchFromAppImage } from "../updater/linux.ts";
import { offerMoveToApplications } from "../updater/move-to-applications.ts";
import { createNextLaunch, readFeedVersion } from "../updater/next-launch.ts";
import { createUpdater } from "../updater/updater.ts";
import type { Browser } from "./browser.ts";
import type { Launch } from "./launch.ts";
import type { wireShutdown } from "./shutdown.ts";
import type { Windows } from "./windows.ts";

/**
 * The shutdown must be wired before the updater, which runs it ahead of an install.
 */
type Needs = { windows: Windows; browser: Browser; shutdown: ReturnType<typeof wireShutdown> };

/**
 * Wires the updater together with what surrounds it: the update remembered for the next launch,
 * the move into Applications and the processor notice. It also registers the quit listener, so
 * calling it twice would run an install at quit from two updaters.
 */
export function wireUpdater(launch: Launch, { windows, browser, shutdown }: Needs) {
  const { platform, env, roots, version: currentVersion, internetFetch: fetchImpl } = launch;
  // Gives a promise of the output in place of a callback; a non-zero exit rejects it.
  const run = promisify(execFile);
  const config = resolveUpdaterConfig(env);
  const nextLaunch = createNextLaunch({
    recordFile: roots.desktop.updateAtNextLaunchFile,
    currentVersion,
    start: spawnDetached,
    // Compares against the stable feed whatever channel the member has chosen, and fetches only
    // when called.
    readLatestVersion: () => readFeedVersion(fetchImpl, config.stable),
  });
  // Plain data on every platform; only macOS turns it into an install agent below.
  const agent = {
    defaultsDomain: APP_IDENTITY.shipItName,
    cacheFolder: roots.desktop.shipItCache,
    run,
  };
  const updater = createUpdater({
    platform,
    env,
    isPackaged: app.isPackaged,
    identity: APP_IDENTITY,
    feeds: createFeeds({
      config,
      platform,
      currentVersion,
      channelFile: roots.desktop.updaterChannelFile,
    }),
    loadClient: loadUpdateClient,
    installAgent: platform === "darwin" ? createInstallAgent(agent) : undefined,
    nextLaunch,
    // The download's fields are spread first, so the fetch function and the public key set here
    // win over fields of the same name in it.
    verifyAppImage: (download) =>
      verifyAppImageUpdate({ ...download, fetchImpl, publicKey: LINUX_RELEASE_KEY }),
    // Progress goes to the main window alone, not to other app windows.
    onProgress: (progress) =>
      windows.registry.sendToMainWindow("ombrelay:updater:download-progress", progress),
    mayQuit: browser.unsavedText.mayQuit,
    // The order matters. `showShutdown` saves the open windows and puts up the shutdown screen
    // while the windows are still there, and only then is the rest shut down. The promise settles
    // once that shutdown has, so whoever awaits it doesn't install over a runtime that is still
    // closing.
    async beforeInstall() {
      shutdown.showShutdown();
      await shutdown.shutDownForQuit();
    },
    relaunch: launch.relaunch,
  });
  // Electron's `quit` event waits for no promise, so whatever must happen here has to be started
  // before the listener returns. The exit code is passed on for the updater to judge by.
  app.on("quit", (_event, exitCode) => updater.installAtQuit(exitCode));
  relaunchFromAppImage(app, env);

  const downloadBase = trustSwitch.releaseDownloadBase();
  const releaseUrl = appVariable("OMBRELAY_RELEASE_PAGE_URL", env) ?? "";
  return {
    ...updater,
    /** True when an installer is running, for which the app must quit. */
    startRememberedUpdate: () =>
      nextLaunch.startUpdateRememberedForLaunch().catch((error) => {
        // A failure is answered as false, the same as no installer running, so the caller carries
        // on with a normal start instead of quitting.
        console.warn("[updater] could not start the downloaded update", messageOf(error));
        return false;
      }),
    // The words are fetched when the offer is made, so they follow the dialog words and display
    // name of that moment.
    offerMoveToApplications: () =>
      offerMoveToApplications({
        app,
        dialog,
        platform,
        scratchRun: roots.scratchUserData,
        words: windows.dialogWords.get(launch.display.name),
      }),
    // `process.arch` is what the running binary was built for, while `machine()` is what the
    // operating system reports. The two can differ when a build runs under translation, so both
    // are passed.
    architectureInfo: () =>
      resolveArchitectureInfo({
        platform,
        env,
        arch: process.arch,
        machine: machine(),
        version: currentVersion,
        artifactPrefix: APP_IDENTITY.artifactPrefix,
        downloadBase,
        releaseUrl,
        fetchImpl,
        run,
      }),
  };
}
