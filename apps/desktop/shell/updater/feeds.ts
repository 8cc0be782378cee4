// Which feed the updater asks: that of the member's channel, or that of a pinned version.
import { readFile } from "node:fs/promises";
import {
  BUILD_UPDATE_FEED_ALPHA,
  BUILD_UPDATE_FEED_STABLE,
  BUILD_UPDATE_RELEASE_DOWNLOAD_BASE,
} from "@ombrelay/foundation/build/build-settings";
import { secureAddress } from "@ombrelay/foundation/build/secure-address";
import { trustSwitch } from "@ombrelay/foundation/build/trust-switches";
import { replaceFileWhole } from "@ombrelay/foundation/files/private-files";
import type { Environment } from "@ombrelay/foundation/process/environment-values";
import { jsonIn, jsonText } from "@ombrelay/foundation/values/json-text";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import type { ChannelState, UpdateChannel } from "@ombrelay/types/desktop/updater";
import type { UpdateClient } from "./client.ts";
import { compareVersions, normalizeStableTargetVersion } from "./versions.ts";

/** Each is an address without a trailing slash, or empty. */
export type UpdaterConfig = Readonly<Record<UpdateChannel | "releaseDownloadBase", string>>;

/** A test build's switch wins where it is usable; an unusable one never turns updates off. */
export function resolveUpdaterConfig(env: Environment): UpdaterConfig {
  // The baked address has to pass the same check as the switched one.
  const choose = (switched: unknown, baked: string) =>
    secureAddress(switched) || secureAddress(baked);
  return {
    stable: choose(trustSwitch.updateFeedStable(env), BUILD_UPDATE_FEED_STABLE),
    alpha: choose(trustSwitch.updateFeedAlpha(env), BUILD_UPDATE_FEED_ALPHA),
    releaseDownloadBase: choose(
      trustSwitch.updateReleaseDownloadBase(env),
      BUILD_UPDATE_RELEASE_DOWNLOAD_BASE,
    ),
  };
}

/**
 * Returns the normalised text and not the value that came in, and throws where normalising gives
 * nothing.
 */
export function requireTargetVersion(value: unknown): string {
  const target = normalizeStableTargetVersion(value);
  if (!target) throw new Error("Target update version must use the stable x.y.z format.");
  return target;
}

type Needs = {
  config: UpdaterConfig;
  platform: NodeJS.Platform;
  currentVersion: string;
  channelFile: string;
};

export type Feeds = ReturnType<typeof createFeeds>;

/**
 * The channel is not held in memory: each call reads it from the file again, so a channel that was
 * just written counts from the next applyUpdaterFeed on.
 */
export function createFeeds({ config, platform, currentVersion, channelFile }: Needs) {
  // Applied both when writing and when reading, so an `alpha` in the file counts as stable
  // anywhere but on macOS, as does any unknown value.
  const normalize = (value: unknown): UpdateChannel =>
    value === "alpha" && platform === "darwin" ? "alpha" : "stable";

  // A file that can't be read, such as one not yet written, counts as empty text and doesn't fail
  // the call.
  async function readChannel() {
    const text = await readFile(channelFile, "utf8").catch(() => "");
    return normalize(fieldsOf(jsonIn(text)).channel);
  }

  function targetedFeed(target: string) {
    // Null means that the two can't be compared, and needs its own test: `null < 1` is true in
    // JavaScript, so the next check would blame the target instead.
    const order = compareVersions(target, currentVersion);
    if (order === null) {
      throw new Error("Installed version could not be validated for a targeted update.");
    }
    // An equal version is refused too, since it compares as 0.
    if (order < 1) {
      throw new Error("Target update version must be newer than the installed version.");
    }
    if (!config.releaseDownloadBase) {
      throw new Error("No update release download base is configured for this build.");
    }
    return `${config.releaseDownloadBase}/v${target}`;
  }

  return {
    hasFeed: Boolean(config.stable || config.alpha),

    /** Resolves to whether it was another channel before. */
    async writeUpdaterChannel(value: unknown): Promise<boolean> {
      // The stored channel has to be read before the file is replaced, or the two would always
      // match. Both are normalised, so asking for alpha on Windows while on stable resolves to
      // false.
      const [channel, before] = [normalize(value), await readChannel()];
      const text = jsonText({ channel, writtenAt: new Date().toISOString() });
      await replaceFileWhole(channelFile, text, { mode: 0o666 });
      return channel !== before;
    },

    /** The state of the stored channel. A client that is given is pointed at its feed. */
    async applyUpdaterFeed(
      client: UpdateClient | null,
      target: string | null = null,
    ): Promise<ChannelState> {
      const channel = await readChannel();
      // This check and those in targetedFeed run before the client is touched, so a refused target
      // leaves its settings as they were.
      if (target && channel !== "stable") {
        throw new Error("Version-specific update feeds are supported only on the stable channel.");
      }
      const feedUrl = target ? targetedFeed(target) : config[channel];
      if (client) {
        client.allowPrerelease = channel === "alpha";
        // The stable feed may offer a lower number than an installed alpha, and this lets the
        // client take it. A pinned target has already proved newer, so it needs no downgrade.
        client.allowDowngrade = channel === "stable" && !target;
        if (feedUrl) client.setFeedURL({ provider: "generic", url: feedUrl });
      }
      return { channel, feedUrl, currentVersion };
    },
  };
}
