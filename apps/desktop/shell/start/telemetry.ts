// The desktop's telemetry, and what the local server is told about its own.
import { firstOf } from "@ombrelay/foundation/async/first-of";
import { trustSwitch } from "@ombrelay/foundation/build/trust-switches";
import { app } from "electron";
import { createBoundOrgReader } from "../cloud/bound-org.ts";
import type { LogFile } from "../log/log-file.ts";
import type { RuntimeManager } from "../runtime/manager.ts";
import { createDesktopTelemetry } from "../telemetry/desktop-telemetry.ts";
import { resolveInstallTelemetryId } from "../telemetry/install-id.ts";
import { createTelemetryCeilingReader, resolveTelemetryTarget } from "../telemetry/target.ts";
import type { WiredAccount } from "./account.ts";
import type { Launch } from "./launch.ts";
import type { Windows } from "./windows.ts";
import type { Workspaces } from "./workspaces.ts";

/** A start that never gets to its window is reported all the same. */
const WINDOW_WAIT_MS = 2000;

type Needs = {
  mainLog: LogFile;
  workspaces: Workspaces;
  windows: Windows;
  account: WiredAccount;
  /** Made later: it needs this part's `serverOptions`. */
  runtimeManager(): Pick<RuntimeManager, "telemetryLevel" | "ombrelayServerInfo">;
};

export type Telemetry = Awaited<ReturnType<typeof wireTelemetry>>;

export async function wireTelemetry(launch: Launch, needs: Needs) {
  const { mainLog, workspaces, windows, account, runtimeManager } = needs;
  const { roots, env } = launch;
  const installId = await resolveInstallTelemetryId(account.instanceId, mainLog);
  const target = resolveTelemetryTarget({
    tesselApiUrl: workspaces.configuredTesselApiUrl(),
    vantorBaseUrl: workspaces.configuredVantorBaseUrl(),
    env,
    isPackaged: app.isPackaged,
  });
  const telemetryOrg = createBoundOrgReader({
    serverInfo: () => runtimeManager().ombrelayServerInfo(),
    waitForServerMs: 0,
  });
  account.onOrganisationChanged(telemetryOrg.invalidate);

  // A send asks for the token first. Secure storage isn't there before the runtime is ready, and the
  // first send loads a large library, which the first window shouldn't wait for.
  const windowLoaded = new Promise<void>((resolve) =>
    windows.onAppWindow((window) => window.webContents.once("did-finish-load", () => resolve())),
  );
  const startedUp = app.whenReady().then(() => firstOf(windowLoaded, { ms: WINDOW_WAIT_MS }));

  const desktop = await createDesktopTelemetry({
    version: launch.version,
    platform: launch.platform,
    files: roots.desktop,
    installId,
    target,
    loadTelemetry: () => import("@ombrelay/telemetry"),
    readLevel: () => runtimeManager().telemetryLevel(),
    getAccessToken: () => startedUp.then(() => account.session.getAccessToken()),
    getOrganisation: () => startedUp.then(telemetryOrg.cached),
    fetchImpl: launch.internetFetch,
    logFile: mainLog,
    // The app data folder first, since it usually lies in the home folder.
    folders: [roots.userData, roots.home],
  });
  desktop.watch({ process, app });

  return {
    ...desktop,
    serverOptions: {
      target,
      installId,
      readCeiling: createTelemetryCeilingReader(account.vantor),
      // Reading the level stores it.
      onLevelLowered: (): void => void desktop.level(),
      usage: { quietMs: Number(trustSwitch.usageQuietMs()) || undefined },
    },
  };
}
