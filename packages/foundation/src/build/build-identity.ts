// The app's identity. Two editions install and run side by side, so they share no name or id.

import { deepFreeze, type Frozen } from "../values/deep-freeze.ts";
import {
  BETA_WINDOWS_INSTALLER_GUID,
  BUILD_APP_IDENTITY,
  type BuildSettings,
  MAKER_APP_ID,
  MAKER_PACKAGE_NAME,
  WINDOWS_INSTALLER_GUID,
} from "./build-settings.ts";

/** The build variable that chooses the identity. */
export const IDENTITY_ENV_KEY = "DESKTOP_APP_IDENTITY";
export const DEFAULT_IDENTITY_KEY = "normal";

export type AppIdentityEntry = Frozen<{
  key: string;
  /** The name members see, unless a brand changes it. */
  displayName: string;
  /** The bundle id on macOS, the user model id on Windows, the name of the app's data folder. */
  appId: string;
  /** The link scheme, without "://". */
  scheme: string;
  /** The id by which Windows finds an installation and its upgrades. */
  windowsInstallerGuid: string;
  /** Names the Windows install folder and the updater's download folder. */
  packageName: string;
  supportLogName: string;
  /** The telemetry's name, before "-desktop", "-server" and "-app". */
  telemetryName: string;
  /** The macOS helper app. */
  computerUse: { appName: string; bundleId: string };
  /** The prefix of the installer files' names. The updater accepts no other files. */
  artifactPrefix: string;
  /** The folder under the feed's base; empty for the base itself. */
  updateFeedFolder: string;
  /** The Linux desktop entry's name and the window class. */
  desktopName: string;
  /** The program of the distribution's own package; while it exists, an AppImage is outdated. */
  linuxPackageInstall: string | null;
  linuxTargets: string[];
  /** The folder under the app's resources that holds the icons. */
  iconFolder: string;
}>;

type MakerIds = Pick<
  BuildSettings,
  "appId" | "packageName" | "windowsInstallerGuid" | "betaWindowsInstallerGuid"
>;

/** The table for any build's settings. The packaging needs it for the build that it is making. */
export const identitiesOf = (maker: MakerIds) =>
  deepFreeze({
    normal: {
      key: "normal",
      displayName: "Brivane Plenvo",
      appId: maker.appId,
      scheme: "brivane-work",
      windowsInstallerGuid: maker.windowsInstallerGuid,
      packageName: maker.packageName,
      supportLogName: "Brivane Plenvo log.txt",
      telemetryName: "brivane-plenvo",
      computerUse: {
        appName: "Brivane Plenvo Computer Use",
        bundleId: `${maker.appId}.computer-use`,
      },
      artifactPrefix: "brivane-work",
      updateFeedFolder: "",
      desktopName: "brivane-work",
      linuxPackageInstall: "/opt/brivane-work/brivane-work",
      linuxTargets: ["AppImage", "tar.gz"],
      iconFolder: "icons",
    },
    beta: {
      key: "beta",
      displayName: "Brivane Plenvo Beta",
      appId: `${maker.appId}.beta`,
      scheme: "brivane-work-beta",
      windowsInstallerGuid: maker.betaWindowsInstallerGuid,
      packageName: `${maker.packageName}-beta`,
      supportLogName: "Brivane Plenvo Beta log.txt",
      telemetryName: "brivane-plenvo-beta",
      computerUse: {
        appName: "Brivane Plenvo Beta Computer Use",
        bundleId: `${maker.appId}.beta.computer-use`,
      },
      artifactPrefix: "brivane-work-beta",
      updateFeedFolder: "beta",
      desktopName: "brivane-work-beta",
      linuxPackageInstall: "/opt/brivane-work-beta/brivane-work-beta",
      linuxTargets: ["AppImage", "tar.gz"],
      iconFolder: "icons/beta",
    },
  }) satisfies Record<string, AppIdentityEntry>;

/** Every identity a build can be made with, by key. */
export const IDENTITIES = identitiesOf({
  appId: MAKER_APP_ID,
  packageName: MAKER_PACKAGE_NAME,
  windowsInstallerGuid: WINDOWS_INSTALLER_GUID,
  betaWindowsInstallerGuid: BETA_WINDOWS_INSTALLER_GUID,
});

export type AppIdentity = ReturnType<typeof describeIdentity>;

/** The entry with the names derived from it. */
export const describeIdentity = (entry: AppIdentityEntry) =>
  deepFreeze({
    ...structuredClone(entry),
    devAppId: `${entry.appId}.dev`,
    devScheme: `${entry.scheme}-dev`,
    computerUseAppFileName: `${entry.computerUse.appName}.app`,
    /** The macOS update installer's cache folder and settings domain. */
    shipItName: `${entry.appId}.ShipIt`,
    telemetryServices: {
      desktop: `${entry.telemetryName}-desktop`,
      server: `${entry.telemetryName}-server`,
      screens: `${entry.telemetryName}-app`,
    },
  });

/**
 * The identity that a key names. An unknown key throws, so that no build silently runs as another
 * edition.
 */
export function resolveIdentity(key: unknown, identities = IDENTITIES): AppIdentity {
  const wanted = (typeof key === "string" && key.trim()) || DEFAULT_IDENTITY_KEY;
  const found = Object.entries(identities).find(([name]) => name === wanted);
  if (!found) {
    const known = Object.keys(identities).join(", ");
    throw new Error(`${IDENTITY_ENV_KEY} must be one of ${known} (got ${JSON.stringify(wanted)})`);
  }
  return describeIdentity(found[1]);
}

/** The identity this build was made with. */
export const APP_IDENTITY = resolveIdentity(BUILD_APP_IDENTITY);

/** Whether the value is one of the app's own links, of the installed app or a development run. */
export const isAppLink = (value: unknown, identity: AppIdentity = APP_IDENTITY): boolean =>
  typeof value === "string" &&
  [identity.scheme, identity.devScheme].some((scheme) => value.startsWith(`${scheme}://`));

/** The feed an edition checks, under the release's feed base; empty without a base. */
export function updateFeedUrl(
  identity: Pick<AppIdentityEntry, "updateFeedFolder">,
  base: unknown,
): string {
  const feed = typeof base === "string" ? base.trim().replace(/\/+$/, "") : "";
  return feed && identity.updateFeedFolder ? `${feed}/${identity.updateFeedFolder}` : feed;
}

const OS_TYPES = new Map([
  ["darwin", "darwin"],
  ["win32", "windows"],
  ["linux", "linux"],
]);

/** The operating system as telemetry names it; empty for any other. */
export const osTypeOf = (platform: string): string => OS_TYPES.get(platform) ?? "";

const LABEL_VERSION = /^\d+\.\d+\.\d+(-[A-Za-z0-9][A-Za-z0-9.-]*)?$/;

/** How the app identifies itself to the maker's cloud; empty where the cloud would reject it. */
export function appLabel(
  version: unknown,
  platform: string = process.platform,
  identity: AppIdentity = APP_IDENTITY,
): string {
  const system = osTypeOf(platform);
  if (!system || typeof version !== "string" || !LABEL_VERSION.test(version)) return "";
  return `${identity.key}/${version} ${system}`;
}
