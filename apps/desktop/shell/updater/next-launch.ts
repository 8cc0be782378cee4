// Windows installs a download at the next launch, with the member present. Its installer deletes
// the app first, so one that a system shutdown cuts off after a quit would leave no app at all.
import { existsSync } from "node:fs";
import { readFile, rm } from "node:fs/promises";
import { win32 } from "node:path";
import { digestOfFile } from "@ombrelay/foundation/files/digest";
import { replaceFileWhole } from "@ombrelay/foundation/files/private-files";
import { jsonIn } from "@ombrelay/foundation/values/json-text";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import type { StartProgram } from "../system/spawn-detached.ts";
import { type FeedUpdate, updaterManifestName } from "./release-files.ts";
import { compareVersions, isVersionNewer } from "./versions.ts";

const FEED_LIMIT_MS = 3000;

type UpdateAtNextLaunch = {
  version: string;
  file: string;
  /** Of the installer, in Base64, as the feed gave it. */
  sha512?: string;
  /** The organisation asked for this very version, so a newer release doesn't replace it. */
  pinned?: true;
  /** A launch has started this installer once. */
  tried?: true;
};

type Needs = {
  recordFile: string;
  currentVersion: string;
  start: StartProgram;
  readLatestVersion(): Promise<string | null>;
};

export type NextLaunch = ReturnType<typeof createNextLaunch>;

export function createNextLaunch({ recordFile, currentVersion, start, readLatestVersion }: Needs) {
  const write = (record: UpdateAtNextLaunch) =>
    replaceFileWhole(recordFile, JSON.stringify(record));

  async function read(): Promise<Partial<UpdateAtNextLaunch>> {
    return fieldsOf(jsonIn(await readFile(recordFile, "utf8").catch(() => "")));
  }

  async function discard() {
    await rm(recordFile, { force: true });
    return false;
  }

  return {
    async forgetUpdate() {
      await discard();
    },

    async rememberUpdateForNextLaunch(
      update: FeedUpdate & { downloadedFile: string },
      isPinned: boolean,
    ) {
      const { version, files, downloadedFile: file } = update;
      const earlier = await read();
      // An installer that failed isn't started at every launch.
      if (earlier.version === version && earlier.tried) return;
      const sha512 = files.find(({ url }) => url === win32.basename(file))?.sha512;
      await write({ version, file, sha512, ...(isPinned && { pinned: true }) });
    },

    /** True when it started an installer: the app must then quit at once. */
    async startUpdateRememberedForLaunch(): Promise<boolean> {
      const { version, file, sha512, pinned, tried } = await read();
      if (!version || !file) return false;
      if (!isVersionNewer(version, currentVersion)) return discard();
      if (tried || !existsSync(file)) return false;
      const latest = pinned ? null : await readLatestVersion();
      // The page downloads the newest, so that the member installs once and not twice. An older one
      // says that this one was withdrawn.
      if (latest && compareVersions(latest, version) !== 0) return discard();
      if ((await digestOfFile(file, "sha512", "base64")) !== sha512) return discard();
      await write({ version, file, tried: true });
      await start(file, ["--updated", "--force-run"]);
      return true;
    },
  };
}

/** The version that the Windows feed offers, read without the client, which isn't loaded yet. */
export async function readFeedVersion(fetchImpl: typeof fetch, feedUrl: string) {
  if (!feedUrl) return null;
  try {
    const response = await fetchImpl(`${feedUrl}/${updaterManifestName("win32")}`, {
      signal: AbortSignal.timeout(FEED_LIMIT_MS),
    });
    if (!response.ok) return null;
    return /^version: *["']?([^"'\s]+)/m.exec(await response.text())?.[1] ?? null;
  } catch {
    // Offline, the remembered installer is the newest that is known.
    return null;
  }
}
