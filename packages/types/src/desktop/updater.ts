// Updates of the app, and whether it was built for this computer's processor.

/** "alpha" exists on macOS only. */
export type UpdateChannel = "stable" | "alpha";

/** `feedUrl` is empty when the channel has no feed. */
export type ChannelState = { channel: UpdateChannel; feedUrl: string; currentVersion: string };

export type UpdateCheckAnswer = ChannelState &
  (
    | {
        available: boolean;
        downloaded: boolean;
        latestVersion: string | null;
        releaseDate: string | null;
        releaseNotes: unknown;
      }
    | { available: false; reason: string }
  );

/** A reason is a code such as "package-managed", or a sentence. "newer-update" has a `version`. */
export type UpdateActionAnswer = { ok: true } | { ok: false; reason: string; version?: string };

export type DownloadProgress = {
  bytesPerSecond: number;
  percent: number;
  transferred: number;
  total: number;
  delta: number;
};

export type UpdaterChannels = {
  "ombrelay:updater:getChannel"(): ChannelState;
  "ombrelay:updater:setChannel"(channel: UpdateChannel): ChannelState;
  "ombrelay:updater:check"(channel?: UpdateChannel, targetVersion?: string): UpdateCheckAnswer;
  "ombrelay:updater:download"(): UpdateActionAnswer;
  "ombrelay:updater:installAndRestart"(): UpdateActionAnswer;
};

export type UpdaterPushes = { "ombrelay:updater:download-progress": DownloadProgress };

export type ArchitectureInfo = {
  appArch: string;
  appArchLabel: string;
  systemArch: string;
  systemArchLabel: string;
  /** The two differ, and there is a download for this computer. */
  mismatch: boolean;
  platform: string;
  version: string;
  downloadUrl: string;
  releaseUrl: string;
};

export type ArchitectureChannels = { "ombrelay:system:architecture"(): ArchitectureInfo };
