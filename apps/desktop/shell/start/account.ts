// The member's sign-in, the clients of the maker's cloud, reports and the support button.
import {
  APP_IDENTITY,
  appLabel,
  DEFAULT_IDENTITY_KEY,
} from "@ombrelay/foundation/build/build-identity";
import { BUILD_CONSOLE_URL } from "@ombrelay/foundation/build/build-settings";
import { trustSwitch } from "@ombrelay/foundation/build/trust-switches";
import { app, clipboard, safeStorage, shell } from "electron";
import { createAccount } from "../cloud/account.ts";
import { resolveConsoleUrl, resolveTesselApiOrigins } from "../cloud/addresses.ts";
import { createArtifactsPort } from "../cloud/artifacts-port.ts";
import type { ServerInfo } from "../cloud/bound-org.ts";
import { createCloudChannels } from "../cloud/channels.ts";
import { createDesktopInstanceId } from "../cloud/platform/instance-id.ts";
import type { LogFile } from "../log/log-file.ts";
import { readStoredOrgId } from "../runtime/stored-settings.ts";
import { createSignInChannels } from "../sign-in/channels.ts";
import { resolveBrivaneAuthConfig } from "../sign-in/config.ts";
import { passwordStoreToChoose } from "../sign-in/storage/password-store.ts";
import { createSecureStorageProbe } from "../sign-in/storage/secure-storage-probe.ts";
import { createDesktopVaultKeyProvider } from "../sign-in/storage/vault-key.ts";
import { createSupportChannels, describeSystem } from "../support/channels.ts";
import { createSupportInfo } from "../support/support-info.ts";
import type { DesktopTelemetry } from "../telemetry/desktop-telemetry.ts";
import type { Launch } from "./launch.ts";
import type { System } from "./system.ts";
import type { Windows } from "./windows.ts";
import type { Workspaces } from "./workspaces.ts";

/**
 * Without leading dashes, as Electron's command line expects. The keyring choice and the sign-in
 * options must use the same name, since one may set the switch and the other looks for it.
 */
const PASSWORD_STORE = "password-store";

type Needs = {
  mainLog: LogFile;
  workspaces: Workspaces;
  system: System;
  windows: Windows;
  memberKey: string;
  serverInfo(): Promise<ServerInfo>;
  /** Made later, but before the first call to the cloud. */
  telemetry(): DesktopTelemetry;
  onArtifactChanged(id: string): void;
};

/**
 * Derived from the return value, so that the modules which take the account follow a change there
 * without a second declaration.
 */
export type WiredAccount = ReturnType<typeof wireAccount>;

const writeClipboard = (text: string) => clipboard.writeText(text);

/** Must run before the runtime is ready, and after the extra launch arguments were applied. */
export function chooseKeyring({ platform, env }: Launch) {
  // Read before the append below, so that it tells a store given at launch from one picked here.
  const chosen = app.commandLine.hasSwitch(PASSWORD_STORE);
  const store = passwordStoreToChoose({ platform, env, chosen });
  // With no store to choose, the command line stays as it was and Chromium decides by itself.
  if (store) app.commandLine.appendSwitch(PASSWORD_STORE, store);
}

/**
 * Makes the account once and hands its parts to the windows' channels and to the local server. The
 * values that may change or come later are passed as functions, so that they are read at the call
 * and not while wiring.
 */
export function wireAccount(launch: Launch, needs: Needs) {
  const { workspaces, windows, memberKey, serverInfo } = needs;
  const { configuredVantorBaseUrl, configuredTesselApiUrl } = workspaces;
  // A null or undefined switch falls back to the address of the build; an empty string would not,
  // since ?? lets it through. Both this and the API address are looked up anew on each call.
  const configuredConsoleUrl = () =>
    resolveConsoleUrl({
      configured: trustSwitch.consoleUrl() ?? BUILD_CONSOLE_URL,
      tesselApiUrl: configuredTesselApiUrl(),
    });
  const instanceId = createDesktopInstanceId({ filePath: launch.roots.desktop.instanceIdFile });
  // Outside runs with eval probes there is no probe: the check below then yields undefined, the
  // real safeStorage is used, and probeCommands is undefined. With one, the probe is asked at each
  // load, so a switch during the run takes effect at the next load.
  const probe = launch.evalProbesEnabled
    ? createSecureStorageProbe(trustSwitch.secureStorageUnavailable())
    : undefined;

  const account = createAccount({
    signIn: signInOptions(launch, needs, () => (probe?.isUnavailable() ? undefined : safeStorage)),
    accountApi: { fetchImpl: launch.internetFetch },
    platformApi: {
      fetchImpl: launch.internetFetch,
      getBaseUrl: configuredVantorBaseUrl,
      getTesselApiUrl: configuredTesselApiUrl,
      getConsoleUrl: configuredConsoleUrl,
      getAppLabel: () => appLabel(launch.version),
      getDesktopInstanceId: instanceId.get,
      appVersionApp: APP_IDENTITY.key === DEFAULT_IDENTITY_KEY ? undefined : APP_IDENTITY.key,
      openExternal: needs.system.openExternalUrl,
      // The telemetry is fetched inside the function because it doesn't exist yet while the
      // account is wired. Calling needs.telemetry() out here would come too early.
      startCall: (method) => needs.telemetry().startCall(method),
      referenceOf: (headers, body) => needs.telemetry().referenceOf(headers, body),
    },
    serverInfo,
  });
  // Every app window hears of each state that the session reports, so their pages agree on who is
  // signed in.
  account.session.subscribe((state) =>
    windows.registry.sendToAppWindows("ombrelay:brivane-auth:state", state),
  );

  // The account's own members are spread first, so a key below would win over one of the same
  // name. The same holds in channels: of two handlers with one name, the later spread silently
  // replaces the earlier.
  return {
    ...account,
    instanceId,
    configuredConsoleUrl,
    probeCommands: probe?.commands,
    channels: {
      ...createSignInChannels(account),
      ...createCloudChannels(account),
      ...createSupportChannels({ ...account, ...supportOf(launch, needs) }),
    },
    /** What the local server may do as the member. */
    serverPorts: {
      getBrivaneAccessToken: account.session.getAccessToken,
      readPluginFile: account.vantor.readPluginFileBytes,
      artifacts: createArtifactsPort({
        ...account,
        memberKey,
        consoleUrl: configuredConsoleUrl,
        onArtifactChanged: needs.onArtifactChanged,
      }),
      // Worked out on each call, so that the origins follow a change of the configured addresses.
      tesselApiOrigins: () =>
        resolveTesselApiOrigins({
          vantorBaseUrl: configuredVantorBaseUrl(),
          tesselApiUrl: configuredTesselApiUrl(),
        }),
    },
  };
}

/**
 * Call it only after chooseKeyring: storeChosen is read from the command line right here, and a
 * switch appended later would go unnoticed by the vault key provider.
 */
function signInOptions(
  { env, roots, display, internetFetch, ownsLinkScheme }: Launch,
  { system, windows }: Needs,
  loadSafeStorage: () => typeof safeStorage | undefined,
) {
  return {
    config: resolveBrivaneAuthConfig(env, app.isPackaged),
    filePath: roots.desktop.authFile,
    getVaultKey: createDesktopVaultKeyProvider({
      filePath: roots.desktop.authKeyFile,
      loadSafeStorage,
      storeChosen: app.commandLine.hasSwitch(PASSWORD_STORE),
    }),
    fetchImpl: internetFetch,
    openExternal: system.openExternalUrl,
    writeClipboard,
    // A function, so that a display name changed after the wiring is the one shown.
    getAppName: () => display.name,
    returnUrl: `${APP_IDENTITY.scheme}://`,
    openHere: !ownsLinkScheme,
    bringToFront: windows.bringMainWindowForward,
  };
}

/**
 * What the support channels need beyond the account itself. The telemetry is again reached only at
 * the call, since this runs during the wiring.
 */
const supportOf = (
  { display, version, platform, roots }: Launch,
  { mainLog, telemetry }: Needs,
) => ({
  readStoredOrgId: () => readStoredOrgId(roots),
  supportInfo: createSupportInfo({
    log: mainLog,
    folder: () => app.getPath("downloads"),
    writeClipboard,
    reveal: (file) => shell.showItemInFolder(file),
    isTraceId: (value) => telemetry().isTraceId(value),
  }),
  // Built for each report, so that the app name is the current one.
  reportContext: () => ({
    appName: display.name,
    appVersion: version,
    os: describeSystem(platform, process.getSystemVersion(), process.arch),
  }),
});
