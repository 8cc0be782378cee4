import { APP_IDENTITY } from "../build/build-identity.ts";
import { pathRulesOf } from "../files/paths.ts";

type Place = {
  platform: NodeJS.Platform;
  userData: string;
  home: string;
  /** Whether the app data folder is a scratch run's. */
  scratchUserData: boolean;
  scratch: string;
  orgSkills: string;
};

/** The desktop's own files, nearly all of them directly in the app data folder. */
export function desktopFiles({
  platform,
  userData,
  home,
  scratchUserData,
  scratch,
  orgSkills,
}: Place) {
  const { join } = pathRulesOf(platform);
  const file = (name: string) => join(userData, name);
  return {
    workspacesFile: file("ombrelay-workspaces.json"),
    serverTokensFile: file("ombrelay-server-tokens.json"),
    serverStateFile: file("ombrelay-server-state.json"),
    /** Windows only: the engines that this app started. */
    enginePidFile: file("engine-pids.json"),
    authFile: file("brivane-auth.bin"),
    authKeyFile: file("brivane-auth-key.bin"),
    uiControlDiscoveryFile: file("ombrelay-ui-control.json"),
    systemCaBundleFile: file("system-ca-bundle.pem"),
    instanceIdFile: file("desktop-instance-id"),
    lastRunVersionFile: file("last-run-version"),
    /** Exists while the app runs. */
    runMarkerFile: file("run-marker"),
    telemetryLevelFile: file("telemetry-level"),
    managedWorkdir: file("managed-opencode-workdir"),
    printJobs: file("print-jobs"),
    scratch,
    orgSkills,
    // The brand icon's files and the connect links' are leftovers, removed at start.
    brandIconFile: file("brand-icon.png"),
    brandIconMetaFile: file("brand-icon.json"),
    brandIconIcoFile: file("brand-icon.ico"),
    connectLinkSeenFile: file("connect-link-seen.json"),
    stockIcoFile: file("ombrelay-stock.ico"),
    windowsBrandShortcutMarker: file("windows-brand-shortcut.txt"),
    scheduledTaskNoticeFile: file("scheduled-task-notice-shown"),
    browserTabsFile: file("browser-tabs.json"),
    updaterChannelFile: file("updater-channel.json"),
    updateAtNextLaunchFile: file("update-at-next-launch.json"),
    migrationSnapshotFile: file("migration-snapshot.v1.json"),
    migrationSnapshotDoneFile: file("migration-snapshot.v1.done.json"),
    /** The web view's own folder: its presence tells an earlier run from a first one. */
    webViewLocalStorage: file("Local Storage"),
    /** None on macOS, where the system has a logs folder for the app. */
    logsDir: platform === "darwin" && !scratchUserData ? null : file("logs"),
    /** The Start menu of the profile that holds the app data folder. */
    windowsStartMenuPrograms: join(
      userData.split(/[\\/]AppData[\\/]/i, 1)[0]!,
      "AppData",
      "Roaming",
      "Microsoft",
      "Windows",
      "Start Menu",
      "Programs",
    ),
    /** The macOS update installer's cache. */
    shipItCache: join(home, "Library", "Caches", APP_IDENTITY.shipItName),
  };
}
