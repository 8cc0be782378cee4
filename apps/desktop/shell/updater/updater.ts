// Checks, downloads and installs updates when the window's page asks. Failures reach the page as a
// `reason`; only a channel that can't be stored rejects.
import { existsSync } from "node:fs";
import { firstOf } from "@ombrelay/foundation/async/first-of";
import type { AppIdentity } from "@ombrelay/foundation/build/build-identity";
import { explainFailure } from "@ombrelay/foundation/files/explain-failure";
import { messageOf } from "@ombrelay/foundation/values/errors";
import type {
  ChannelState,
  DownloadProgress,
  UpdateActionAnswer,
  UpdateCheckAnswer,
  UpdaterChannels,
} from "@ombrelay/types/desktop/updater";
import type { Handlers } from "../bridge/handlers.ts";
import type { AppImageDownload } from "./appimage-signature.ts";
import { askFeed, downloadFromFeed, type UpdateClient } from "./client.ts";
import { type Feeds, requireTargetVersion } from "./feeds.ts";
import type { InstallAgent } from "./install-agent.ts";
import { canReplaceAppImage, linuxUpdateBlocker } from "./linux.ts";
import { isReadOnlyVolumeError } from "./move-to-applications.ts";
import type { NextLaunch } from "./next-launch.ts";
import { type FeedUpdate, updateFilesProblem } from "./release-files.ts";
import { compareVersions, isVersionNewer, leavesPrerelease } from "./versions.ts";

const NEWER_UPDATE_WAIT_MS = 15_000;
const DOWNLOAD_AGAIN =
  "The downloaded update is gone, or the disk has no room for it. Make room and download it again.";
const TEXT_HELD =
  "The update waits, since a web page in the browser holds text that you haven't saved.";

export type UpdaterNeeds = {
  platform: NodeJS.Platform;
  env: { APPIMAGE?: string };
  isPackaged: boolean;
  identity: AppIdentity;
  feeds: Feeds;
  loadClient(): Promise<UpdateClient>;
  /** On macOS only. */
  installAgent?: InstallAgent;
  nextLaunch: Pick<NextLaunch, "rememberUpdateForNextLaunch" | "forgetUpdate">;
  verifyAppImage(download: AppImageDownload): Promise<void>;
  onProgress(progress: DownloadProgress): void;
  /** Whether the member agrees to lose what a quit would lose, which is asked before the install. */
  mayQuit(): true | Promise<boolean>;
  /** Shuts the app down, since the Windows installer replaces its files at once. */
  beforeInstall(): Promise<void>;
  relaunch(): void;
};

/** Replaced whole at each change. */
type State = {
  /** What the last check found, without which the member can't restart to install. */
  found: FeedUpdate | null;
  /** The version that the organisation asked for at that check. */
  pin: string | null;
  /** Whole and checked. Installs at the quit or at the next launch, unless `takeBack` prevents it. */
  downloaded: { client: UpdateClient; version: string; file: string } | null;
};

const NOTHING: State = { found: null, pin: null, downloaded: null };

export function createUpdater(needs: UpdaterNeeds) {
  const { platform, env, identity, feeds, installAgent } = needs;
  const isWindows = platform === "win32";
  const isAppImage = platform === "linux" && Boolean(env.APPIMAGE);
  // Windows waits for the next launch, and `installAtQuit` installs a verified AppImage.
  const clientInstallsOnQuit = !isWindows && !isAppImage;
  const blocker = () =>
    platform === "linux" ? linuxUpdateBlocker(env.APPIMAGE, identity.linuxPackageInstall) : null;

  let loading: Promise<UpdateClient | null> | undefined;
  /** Shared by the windows that ask for it. */
  let downloading: Promise<UpdateActionAnswer> | undefined;
  let state = NOTHING;

  async function ensureAutoUpdater() {
    if (!needs.isPackaged || !feeds.hasFeed) return null;
    loading ??= setUpClient().catch((error) => {
      console.warn("[updater] the auto-update client is not available", error);
      return null;
    });
    return loading;
  }

  async function setUpClient() {
    const client = await needs.loadClient();
    client.autoDownload = false;
    client.autoInstallOnAppQuit = clientInstallsOnQuit;
    client.disableDifferentialDownload = true;
    await installAgent?.enableInPlaceBundleWrites();
    client.on("error", (error) => {
      state = { ...state, found: null };
      console.warn("[updater] error", error);
    });
    client.on("download-progress", (progress) => {
      const { bytesPerSecond = 0, percent = 0, transferred = 0, total = 0, delta = 0 } = progress;
      needs.onProgress({ bytesPerSecond, percent, transferred, total, delta });
    });
    // A relaunch starts the file that this variable names, and the old one is gone.
    client.on("appimage-filename-updated", (path) => {
      env.APPIMAGE = path;
    });
    await feeds.applyUpdaterFeed(client);
    return client;
  }

  /** What was downloaded must not install unasked any more. */
  async function takeBack() {
    const { downloaded } = state;
    state = { ...state, downloaded: null };
    const client = await loading;
    if (client) client.autoInstallOnAppQuit = false;
    // The system's install agent may have the update, and would install it whatever the client says.
    await installAgent?.cleanStaleUpdaterState();
    // An earlier run's record stays: it may say that its installer has failed.
    if (isWindows && downloaded) await needs.nextLaunch.forgetUpdate();
  }

  /** Asks the feed, and keeps its update if this app should have it. Throws for a refused one. */
  async function lookForUpdate(client: UpdateClient, feed: ChannelState, pin: string | null) {
    const update = await askFeed(client, () => downloading);
    // The client downloads what the feed named last, so an earlier result no longer holds.
    state = { ...state, found: null };
    if (pin && compareVersions(update.version, pin) !== 0) {
      throw new Error(`Target update manifest did not resolve to v${pin}.`);
    }
    const problem = updateFilesProblem(update, identity);
    if (problem) throw new Error(problem);
    const { version, isOffered } = update;
    // The feed has taken back the release that was downloaded.
    if (state.downloaded && isVersionNewer(state.downloaded.version, version)) await takeBack();
    // A member who comes back from alpha gets the stable release, even a lower one.
    const mayStepDown = platform === "darwin" && feed.channel === "stable" && !pin;
    const isNext =
      isVersionNewer(version, feed.currentVersion) ||
      (mayStepDown && leavesPrerelease(version, feed.currentVersion));
    state = { ...state, found: isOffered && isNext ? update : null, pin };
    return update;
  }

  async function setChannel(channel: unknown) {
    await feeds.writeUpdaterChannel(channel);
    await takeBack();
    state = NOTHING;
    return feeds.applyUpdaterFeed((await loading) ?? null);
  }

  async function check(channel: unknown, targetVersion: unknown): Promise<UpdateCheckAnswer> {
    const isGiven = channel !== undefined && channel !== null;
    if (isGiven && (await feeds.writeUpdaterChannel(channel))) await takeBack();
    const client = await ensureAutoUpdater();
    try {
      const isPinned = targetVersion !== undefined && targetVersion !== null;
      const pin = isPinned ? requireTargetVersion(targetVersion) : null;
      // The organisation may hold its members at the installed version, for which the feed throws.
      if (pin && state.downloaded && compareVersions(state.downloaded.version, pin) !== 0) {
        await takeBack();
      }
      const feed = await feeds.applyUpdaterFeed(client, pin);
      if (!client) return { available: false, reason: "unavailable", ...feed };
      const reason = blocker();
      if (reason) return { available: false, reason, ...feed };
      const update = await lookForUpdate(client, feed, pin);
      const { found, downloaded } = state;
      return {
        available: found !== null,
        downloaded: found !== null && found.version === downloaded?.version,
        latestVersion: pin ?? update.version,
        releaseDate: update.releaseDate ?? null,
        releaseNotes: update.releaseNotes ?? null,
        ...feed,
      };
    } catch (error) {
      state = { ...state, found: null, pin: null };
      const reason = isReadOnlyVolumeError(error) ? "not-in-applications" : explainFailure(error);
      return { available: false, reason, ...(await feeds.applyUpdaterFeed(null)) };
    }
  }

  async function download(): Promise<UpdateActionAnswer> {
    const client = await ensureAutoUpdater();
    if (!client) return { ok: false, reason: "unavailable" };
    const reason = blocker();
    if (reason) return { ok: false, reason };
    try {
      const { pin } = state;
      const feed = await feeds.applyUpdaterFeed(client, pin);
      if (!state.found) await lookForUpdate(client, feed, pin);
      const { found } = state;
      if (!found) return { ok: false, reason: "No update available." };
      // From here on the client's file is the new one, which nothing has checked yet.
      state = { ...state, downloaded: null };
      client.autoInstallOnAppQuit = clientInstallsOnQuit;
      await installAgent?.cleanStaleUpdaterState();
      const files = await downloadFromFeed(client);
      if (isAppImage) {
        await needs.verifyAppImage({ files, updateInfo: found, feedUrl: feed.feedUrl });
      }
      if ((await feeds.applyUpdaterFeed(null)).channel !== feed.channel) {
        throw new Error("The update channel was changed during the download. Check again.");
      }
      const file = files[0]!;
      state = { found, pin, downloaded: { client, version: found.version, file } };
      if (isWindows) {
        await needs.nextLaunch
          .rememberUpdateForNextLaunch({ ...found, downloadedFile: file }, pin !== null)
          .catch((error) => {
            const warning = "[updater] could not remember the update for the next launch";
            console.warn(warning, messageOf(error));
          });
      }
      return { ok: true };
    } catch (error) {
      await takeBack();
      return { ok: false, reason: explainFailure(error) };
    }
  }

  async function installAndRestart(): Promise<UpdateActionAnswer> {
    const { found, pin, downloaded } = state;
    const notDownloaded = { ok: false, reason: "update-not-downloaded" } as const;
    if (!found || !downloaded || downloading) return notDownloaded;
    const reason = blocker();
    if (reason) return { ok: false, reason };
    const { client, version, file } = downloaded;
    if (!pin) {
      // A release may have come out after the download. A slow or failing feed doesn't stop the install.
      const feed = await feeds.applyUpdaterFeed(client);
      const looking = lookForUpdate(client, feed, null).catch(() => undefined);
      await firstOf(looking, { ms: NEWER_UPDATE_WAIT_MS });
      const latest = state.found?.version;
      if (latest && isVersionNewer(latest, version)) {
        return { ok: false, reason: "newer-update", version: latest };
      }
    }
    // Windows starts the installer when the app has shut down, too late to say that it is gone.
    if (isWindows ? !existsSync(file) : isAppImage && !canReplaceAppImage(env.APPIMAGE, file)) {
      state = { ...state, downloaded: null };
      return { ok: false, reason: DOWNLOAD_AGAIN };
    }
    if (!(await needs.mayQuit())) return { ok: false, reason: TEXT_HELD };
    // It may have been taken back, or another window may have replaced or installed it.
    if (state.downloaded !== downloaded) return notDownloaded;
    return quitAndInstall(client);
  }

  async function quitAndInstall(client: UpdateClient): Promise<UpdateActionAnswer> {
    // A second install would delete the new AppImage and find no file to put in its place.
    state = NOTHING;
    // An AppImage install reports its failure only as an event, and returns as if it had worked.
    const failures: unknown[] = [];
    const noteFailure = (error: unknown) => void failures.push(error);
    client.on("error", noteFailure);
    try {
      await installAgent?.enableInPlaceBundleWrites();
      if (isWindows) await needs.beforeInstall();
      client.quitAndInstall(false, true);
    } catch (error) {
      noteFailure(error);
    }
    client.off("error", noteFailure);
    if (failures.length === 0) return { ok: true };
    // The server and the engine have already stopped.
    if (isWindows) needs.relaunch();
    return { ok: false, reason: explainFailure(failures[0]) };
  }

  return {
    ensureAutoUpdater,
    /**
     * For the app's last event. The client's own install at the quit would have to be switched on
     * before the download ends, and so before the signature has been checked.
     */
    installAtQuit(exitCode: number) {
      const { downloaded } = state;
      if (!isAppImage || !downloaded || exitCode !== 0) return;
      if (canReplaceAppImage(env.APPIMAGE, downloaded.file)) downloaded.client.install(true, false);
    },
    channels: {
      "ombrelay:updater:getChannel": () => feeds.applyUpdaterFeed(null),
      "ombrelay:updater:setChannel": (_event, channel) => setChannel(channel),
      "ombrelay:updater:check": (_event, channel, target) => check(channel, target),
      "ombrelay:updater:download": () =>
        (downloading ??= download().finally(() => {
          downloading = undefined;
        })),
      "ombrelay:updater:installAndRestart": installAndRestart,
    } satisfies Handlers<UpdaterChannels, unknown>,
  };
}
