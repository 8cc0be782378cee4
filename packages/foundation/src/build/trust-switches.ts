// The switches that change whom the app trusts: pages, addresses, update feeds, callers, the
// engine. Only a test build reads them; a release build also removes them from its environment, so
// that no child process gets them. Every new switch of this kind must be added to a table here.

import { ROOTS_ENV_NAMES } from "../layout/layout-input.ts";
import { SERVER_TRUST_SWITCHES } from "../process/app-variables.ts";
import { type Environment, readBooleanWord } from "../process/environment-values.ts";
import { BUILD_IS_TEST_BUILD } from "./build-settings.ts";

type Value = string | undefined;

const trimmed = (value: Value) => value?.trim() || undefined;
const raw = (value: Value) => (trimmed(value) ? value : undefined);
const one = (value: Value) => value === "1";
const flag = (value: Value) => readBooleanWord(value) === true;

/** The desktop's switches by reader: the variable of each, and how its value is read. */
export const TRUST_SWITCHES = Object.freeze({
  /** Development mode: an app id, a name and data folders of its own, and no telemetry. */
  devMode: { variable: "OMBRELAY_DEV_MODE", read: one },
  /** Sign-in is required in development mode too. */
  forceSignin: { variable: "OMBRELAY_FORCE_SIGNIN", read: flag },
  /** The page the first window loads in place of the app's own. */
  startUrl: { variable: "OMBRELAY_START_URL", read: trimmed },
  /** The start page's older name, read through `startUrl` alone. */
  legacyStartUrl: { variable: "OMBRELAY_LEGACY_START_URL", read: trimmed },
  /** Further web-view switches, separated by white space. */
  extraLaunchArgs: {
    variable: "OMBRELAY_EXTRA_LAUNCH_ARGS",
    read: (value: Value) => trimmed(value) ?? "",
  },
  updateFeedStable: { variable: "OMBRELAY_UPDATE_FEED_STABLE", read: raw },
  updateFeedAlpha: { variable: "OMBRELAY_UPDATE_FEED_ALPHA", read: raw },
  /** Where the updater takes a pinned version from. */
  updateReleaseDownloadBase: { variable: "OMBRELAY_UPDATE_RELEASE_DOWNLOAD_BASE", read: raw },
  /** The download link in the notice that the app was built for another processor. */
  releaseDownloadBase: {
    variable: "OMBRELAY_RELEASE_DOWNLOAD_BASE_URL",
    read: (value: Value) => raw(value) ?? "",
  },
  tesselApiUrl: { variable: "BRIVANE_TESSEL_API_URL", read: raw },
  consoleUrl: { variable: "BRIVANE_CONSOLE_URL", read: raw },
  telemetryUrl: { variable: "BRIVANE_TELEMETRY_URL", read: trimmed },
  /** "prod" reports as production, anything else as staging. */
  telemetryEnvironment: { variable: "BRIVANE_TELEMETRY_ENVIRONMENT", read: trimmed },
  /** How long a chat must be quiet before its usage is counted. */
  usageQuietMs: { variable: "BRIVANE_USAGE_QUIET_MS", read: trimmed },
  oidcClientId: { variable: "BRIVANE_OIDC_CLIENT_ID", read: trimmed },
  /** Where an unpackaged run's sign-in listens; 0 leaves the usual port. */
  oidcCallbackPort: {
    variable: "BRIVANE_OIDC_CALLBACK_PORT",
    read: (value: Value) => Number(value) || 0,
  },
  /** Commands and page seeds for evaluation flows. */
  evalProbes: { variable: "OMBRELAY_EVAL_PROBES", read: one },
  /** Keeps a fresh profile from asking for the system's keychain. */
  mockKeychain: { variable: "OMBRELAY_MOCK_KEYCHAIN", read: one },
  /** With the probes on, sign-in finds no secure storage. */
  secureStorageUnavailable: { variable: "OMBRELAY_EVAL_SECURE_STORAGE_UNAVAILABLE", read: one },
  /** A fake camera and microphone. */
  fakeMedia: { variable: "OMBRELAY_FAKE_MEDIA", read: flag },
  simulateOpenExternalFailure: { variable: "OMBRELAY_SIMULATE_OPEN_EXTERNAL_FAILURE", read: one },
  appName: { variable: "OMBRELAY_APP_NAME", read: raw },
  appIdentifier: { variable: "OMBRELAY_APP_IDENTIFIER", read: trimmed },
  computerUseBinary: { variable: "OMBRELAY_COMPUTER_USE_BINARY", read: trimmed },
  computerUseApp: { variable: "OMBRELAY_COMPUTER_USE_APP", read: trimmed },
  /** Written by the desktop for its children; the local server reads it. */
  uiControlDiscovery: { variable: "OMBRELAY_UI_CONTROL_DISCOVERY", read: raw },
  /** The web view's debugging port. If it isn't a number, the first free port is used. */
  remoteDebugPort: {
    variable: "OMBRELAY_REMOTE_DEBUG_PORT",
    read: (value: Value) => Number.parseInt(value ?? "", 10),
  },
  /** The maker's harness or the other engine, whatever the organisation chose. */
  engineHarness: {
    variable: "OMBRELAY_ENGINE_HARNESS",
    read: (value: Value) => (value === "1" ? true : value === "0" ? false : undefined),
  },
  /** The first window comes to the front at start. */
  onboardingPreview: { variable: "OMBRELAY_ONBOARDING_PREVIEW", read: one },
});

/** The web view's own switches that change whom the app's connections trust. */
export const WEB_VIEW_TRUST_SWITCHES = Object.freeze([
  "proxy-server",
  "proxy-pac-url",
  "proxy-bypass-list",
  "host-resolver-rules",
  "host-rules",
  "ignore-certificate-errors",
  "ignore-certificate-errors-spki-list",
  "allow-insecure-localhost",
  "disable-web-security",
  "remote-allow-origins",
  "load-extension",
  "js-flags",
]);

type Switches = typeof TRUST_SWITCHES;
type Readers = {
  readonly [Key in keyof Switches]: (env?: Environment) => ReturnType<Switches[Key]["read"]>;
};

/** The readers for a kind of build. A release build's readers behave as if nothing were set. */
export function trustSwitchReaders(isTestBuild: boolean): Omit<Readers, "legacyStartUrl"> {
  const readers = Object.entries(TRUST_SWITCHES).map(([key, { variable, read }]) => [
    key,
    (env: Environment = process.env) => read(isTestBuild ? env[variable] : undefined),
  ]);
  const { legacyStartUrl, ...named }: Readers = Object.fromEntries(readers);
  return Object.freeze({
    ...named,
    startUrl: (env?: Environment) => named.startUrl(env) ?? legacyStartUrl(env),
  });
}

/** One reader for each switch, reading the environment at each call. */
export const trustSwitch = trustSwitchReaders(BUILD_IS_TEST_BUILD);

/**
 * Removes every trust switch from a release build's environment. The engine inherits it, so all
 * `OPENCODE_` variables are removed too, except those that only relocate state.
 */
export function scrubTrustSwitches(
  env: Record<string, string | undefined> = process.env,
  isTestBuild: boolean = BUILD_IS_TEST_BUILD,
): void {
  if (isTestBuild) return;
  for (const { variable } of Object.values(TRUST_SWITCHES)) delete env[variable];
  for (const variable of SERVER_TRUST_SWITCHES) delete env[variable];
  const kept = new Set<string>(ROOTS_ENV_NAMES);
  for (const variable of Object.keys(env)) {
    const name = variable.toUpperCase();
    if (name.startsWith("OPENCODE_") && !kept.has(name)) delete env[variable];
  }
}
