// Every value a build bakes in. `npm run build` writes them in place of `__BUILD_SETTINGS__`
// (bake-build-settings.ts), so that a shipped app never takes them from the member's environment.
import { environmentValue } from "../process/environment-values.ts";

/** The settings of a run from sources: the normal app, no brand, a test build, no updates. */
export const SOURCE_SETTINGS = {
  identityKey: "",
  brandName: "",
  isTestBuild: true,

  appId: "example.brivane.plenvo",
  packageName: "@brivane/plenvo-desktop",
  // Windows finds an install by these: they never change, even when the app id does.
  windowsInstallerGuid: "4d360c75-e4e3-56a3-9bf0-56e62c6c100e",
  betaWindowsInstallerGuid: "2a426ee4-5644-4cbc-b236-87848ad57fcc",

  upstreamBase: "https://api.brivane.example/v1",
  defaultConsoleUrl: "https://console.brivane.example",
  defaultTesselApiUrl: "https://tessel.brivane.example",
  uploadOrigin: "https://upload.brivane.example",
  vantorBaseUrl: "",
  tesselApiUrl: "",
  consoleUrl: "",
  retiredOrigins: [
    "https://console.retired.brivane.example",
    "https://api.retired.brivane.example",
  ],

  // Of each of the maker's clouds: the origins of its tessel-api and of its platform.
  telemetryProdOrigins: ["https://tessel.brivane.example", "https://console.brivane.example"],
  telemetryStagingOrigins: [
    "https://tessel.staging.brivane.example",
    "https://console.staging.brivane.example",
  ],
  // Changing it gives every installation a new id.
  installIdPrefix: "brivane-install-id:",

  makerDomain: "brivane.example",
  websiteUrl: "https://www.brivane.example",
  docsUrl: "https://docs.brivane.example",
  browserNewTabUrl: "https://search.brivane.example",
  browserSearchUrl: "https://search.brivane.example/search",

  oidcIssuer: "https://id.brivane.example/",
  // A packaged build without a client id has no sign-in. The two never share a client.
  oidcClientId: "",
  oidcDevClientId: "",
  // Lets packaged test builds sign in side by side. Always 0, the usual port, in a release build.
  oidcCallbackPort: 0,

  // Where a connector's package is looked for, to tell early that it doesn't exist.
  publicNpmRegistry: "",
  publicPypiIndex: "",

  // Where plugins from public repositories are read.
  githubWebHost: "github.com",
  githubApiBase: "https://api.github.com",
  githubRawBase: "https://raw.githubusercontent.com",

  updateFeedStable: "",
  updateFeedAlpha: "",
  updateReleaseDownloadBase: "",
  // Without a key every AppImage update is refused.
  linuxReleaseKey: "",
  linuxReleaseKeyFingerprint: "",
};

export type BuildSettings = Readonly<typeof SOURCE_SETTINGS>;

/** The settings as JSON. */
declare const __BUILD_SETTINGS__: string;

const settings: BuildSettings =
  typeof __BUILD_SETTINGS__ === "undefined"
    ? {
        ...SOURCE_SETTINGS,
        identityKey:
          environmentValue(process.env, "DESKTOP_APP_IDENTITY") ?? SOURCE_SETTINGS.identityKey,
        upstreamBase:
          environmentValue(process.env, "BRIVANE_UPSTREAM_BASE")?.replace(/\/+$/, "") ??
          SOURCE_SETTINGS.upstreamBase,
        uploadOrigin:
          environmentValue(process.env, "BRIVANE_UPLOAD_ORIGIN") ?? SOURCE_SETTINGS.uploadOrigin,
        oidcIssuer:
          environmentValue(process.env, "BRIVANE_OIDC_ISSUER") ?? SOURCE_SETTINGS.oidcIssuer,
      }
    : JSON.parse(__BUILD_SETTINGS__);

/** The key of the identity this build was made with; empty means the normal app. */
export const BUILD_APP_IDENTITY = settings.identityKey;
/** The white-label name of this build; empty means the identity's display name. */
export const BUILD_BRAND_NAME = settings.brandName;
/** Whether this build reads the trust switches. */
export const BUILD_IS_TEST_BUILD = settings.isTestBuild;

export const MAKER_APP_ID = settings.appId;
export const MAKER_PACKAGE_NAME = settings.packageName;
export const WINDOWS_INSTALLER_GUID = settings.windowsInstallerGuid;
export const BETA_WINDOWS_INSTALLER_GUID = settings.betaWindowsInstallerGuid;

/** The maker's model API; its path is "/v1". */
export const BRIVANE_UPSTREAM_BASE = settings.upstreamBase;
/** The maker's account API, and the audience of the member's access token. */
export const BRIVANE_API_BASE = URL.parse(BRIVANE_UPSTREAM_BASE)?.origin ?? "";
/** The identity provider, with its trailing slash, and this app's public clients there. */
export const BRIVANE_OIDC_ISSUER = settings.oidcIssuer;
export const BRIVANE_OIDC_CLIENT_ID = settings.oidcClientId;
export const BRIVANE_OIDC_DEV_CLIENT_ID = settings.oidcDevClientId;
export const BUILD_OIDC_CALLBACK_PORT = settings.oidcCallbackPort;
/** The maker's console, which also serves the cloud platform API. */
export const DEFAULT_CONSOLE_URL = settings.defaultConsoleUrl;
export const DEFAULT_VANTOR_BASE_URL = DEFAULT_CONSOLE_URL;
export const DEFAULT_TESSEL_API_URL = settings.defaultTesselApiUrl;
/** The mail connection's upload server: the only place that attachments are sent to. */
export const DEFAULT_UPLOAD_ORIGIN = settings.uploadOrigin;
/** This build's overrides of the addresses above; empty where it has none. */
export const BUILD_VANTOR_BASE_URL = settings.vantorBaseUrl;
export const BUILD_TESSEL_API_URL = settings.tesselApiUrl;
export const BUILD_CONSOLE_URL = settings.consoleUrl;
/** The origins of a deployment of the maker's cloud that was shut down. */
export const RETIRED_ORIGINS: readonly string[] = settings.retiredOrigins;

/** The only origins that an installed app sends telemetry to. */
export const TELEMETRY_ORIGINS: Readonly<Record<"prod" | "staging", readonly string[]>> = {
  prod: settings.telemetryProdOrigins,
  staging: settings.telemetryStagingOrigins,
};
/** Hashed with an installation's id, for the id that its telemetry carries. */
export const INSTALL_ID_PREFIX = settings.installIdPrefix;

/** A host at or below it is the maker's own. */
export const MAKER_DOMAIN = settings.makerDomain;
/** Where the Help menu leads. */
export const WEBSITE_URL = settings.websiteUrl;
export const DEFAULT_DOCS_PAGE_URL = settings.docsUrl;

/** A search engine's home page, and its page that takes the words as the parameter "q". */
export const BROWSER_NEW_TAB_URL = settings.browserNewTabUrl;
export const BROWSER_SEARCH_URL = settings.browserSearchUrl;

/** The public package registries; empty when this build doesn't query them. */
export const PUBLIC_NPM_REGISTRY = settings.publicNpmRegistry;
export const PUBLIC_PYPI_INDEX = settings.publicPypiIndex;

/** The host that a plugin's address must name, and where its repository is read. */
export const GITHUB_WEB_HOST = settings.githubWebHost;
export const GITHUB_API_BASE = settings.githubApiBase;
export const GITHUB_RAW_BASE = settings.githubRawBase;

/** The feeds this build looks for updates in; without one it has no updates. */
export const BUILD_UPDATE_FEED_STABLE = settings.updateFeedStable;
export const BUILD_UPDATE_FEED_ALPHA = settings.updateFeedAlpha;
export const BUILD_UPDATE_RELEASE_DOWNLOAD_BASE = settings.updateReleaseDownloadBase;
/** The armored public key that an AppImage update must be signed with. */
export const LINUX_RELEASE_KEY = settings.linuxReleaseKey;
