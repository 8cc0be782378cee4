// Used by `npm run build` alone: the builder's environment becomes the build's settings.

import {
  type Environment,
  environmentValue,
  readBooleanWord,
} from "../process/environment-values.ts";
import { IDENTITY_ENV_KEY, resolveIdentity, updateFeedUrl } from "./build-identity.ts";
import { type BuildSettings, SOURCE_SETTINGS } from "./build-settings.ts";
import { requireSecureAddress } from "./secure-address.ts";

/**
 * The settings of a build. Throws for a value that would make another app than the builder meant.
 */
export function settingsToBake(env: Environment): BuildSettings {
  // An unset variable gives undefined, so the text fields below fall back with ??.
  const text = (name: string) => environmentValue(env, name);
  const address = (name: string) => requireSecureAddress(name, env[name]);
  const identity = resolveIdentity(text(IDENTITY_ENV_KEY));
  const tesselApiUrl = address("DESKTOP_TESSEL_API_URL");
  const consoleUrl = address("DESKTOP_CONSOLE_URL");
  // Setting only one of the two makes this true !== false and stops the build; both or neither
  // pass. A build can't override one address and leave the other without its counterpart.
  if (Boolean(tesselApiUrl) !== Boolean(consoleUrl)) {
    throw new Error("Set DESKTOP_TESSEL_API_URL and DESKTOP_CONSOLE_URL together or not at all");
  }
  // Has no trailing slash at this point, so the result adds one. The test for an empty issuer
  // keeps a lone "/" from replacing the usual issuer.
  const issuer = address("BRIVANE_OIDC_ISSUER");
  // Only an explicit yes counts. An unset variable gives false, not the true of SOURCE_SETTINGS,
  // so a release needs no setting. The callback port depends on this too: it stays 0 in a release,
  // and also when the number is missing or unreadable.
  const isTestBuild = readBooleanWord(env["DESKTOP_TEST_BUILD"]) === true;
  const usual = SOURCE_SETTINGS;
  // Fields without a fallback stay empty, which means that the build has no such override. Retired
  // origins are cut down to their origin, and a malformed one throws.
  return {
    identityKey: identity.key,
    brandName: text("DESKTOP_BRAND_NAME") ?? usual.brandName,
    isTestBuild,

    appId: text("DESKTOP_APP_ID") ?? usual.appId,
    packageName: text("DESKTOP_PACKAGE_NAME") ?? usual.packageName,
    windowsInstallerGuid: text("DESKTOP_WINDOWS_INSTALLER_GUID") ?? usual.windowsInstallerGuid,
    betaWindowsInstallerGuid:
      text("DESKTOP_BETA_WINDOWS_INSTALLER_GUID") ?? usual.betaWindowsInstallerGuid,

    upstreamBase: address("BRIVANE_UPSTREAM_BASE") || usual.upstreamBase,
    defaultConsoleUrl: address("DESKTOP_DEFAULT_CONSOLE_URL") || usual.defaultConsoleUrl,
    defaultTesselApiUrl: address("DESKTOP_DEFAULT_TESSEL_API_URL") || usual.defaultTesselApiUrl,
    uploadOrigin: address("BRIVANE_UPLOAD_ORIGIN") || usual.uploadOrigin,
    vantorBaseUrl: address("DESKTOP_VANTOR_BASE_URL"),
    tesselApiUrl,
    consoleUrl,
    retiredOrigins:
      text("DESKTOP_RETIRED_ORIGINS")
        ?.split(",")
        .map((origin) => new URL(origin).origin) ?? usual.retiredOrigins,

    telemetryProdOrigins:
      originPair("DESKTOP_TELEMETRY_PROD_ORIGINS", env) ?? usual.telemetryProdOrigins,
    telemetryStagingOrigins:
      originPair("DESKTOP_TELEMETRY_STAGING_ORIGINS", env) ?? usual.telemetryStagingOrigins,
    installIdPrefix: text("DESKTOP_INSTALL_ID_PREFIX") ?? usual.installIdPrefix,

    makerDomain: text("DESKTOP_MAKER_DOMAIN")?.toLowerCase() ?? usual.makerDomain,
    websiteUrl: address("DESKTOP_WEBSITE_URL") || usual.websiteUrl,
    docsUrl: address("DESKTOP_DOCS_URL") || usual.docsUrl,
    browserNewTabUrl: address("DESKTOP_BROWSER_NEW_TAB_URL") || usual.browserNewTabUrl,
    browserSearchUrl: address("DESKTOP_BROWSER_SEARCH_URL") || usual.browserSearchUrl,

    oidcIssuer: issuer ? `${issuer}/` : usual.oidcIssuer,
    oidcClientId: text("DESKTOP_OIDC_CLIENT_ID") ?? usual.oidcClientId,
    oidcDevClientId: text("DESKTOP_OIDC_DEV_CLIENT_ID") ?? usual.oidcDevClientId,
    oidcCallbackPort: (isTestBuild && Number(text("DESKTOP_OIDC_CALLBACK_PORT"))) || 0,

    publicNpmRegistry: address("DESKTOP_PUBLIC_NPM_REGISTRY"),
    publicPypiIndex: address("DESKTOP_PUBLIC_PYPI_INDEX"),

    githubWebHost: text("DESKTOP_GITHUB_WEB_HOST") ?? usual.githubWebHost,
    githubApiBase: address("DESKTOP_GITHUB_API_BASE") || usual.githubApiBase,
    githubRawBase: address("DESKTOP_GITHUB_RAW_BASE") || usual.githubRawBase,

    updateFeedStable: updateFeedUrl(identity, address("DESKTOP_UPDATE_FEED_BASE")),
    updateFeedAlpha: address("DESKTOP_UPDATE_FEED_ALPHA_BASE"),
    updateReleaseDownloadBase: address("DESKTOP_UPDATE_RELEASE_DOWNLOAD_BASE"),
    linuxReleaseKey: text("DESKTOP_LINUX_RELEASE_KEY") ?? "",
    linuxReleaseKeyFingerprint: text("DESKTOP_LINUX_RELEASE_KEY_FINGERPRINT") ?? "",
  };
}

/** The origins of a cloud's tessel-api and of its platform, which get the member's token. */
function originPair(name: string, env: Environment): string[] | undefined {
  const origins = environmentValue(env, name)
    ?.split(",")
    .map((part) => URL.parse(part)?.origin ?? "");
  // Undefined passes through, so that the caller's ?? takes the usual pair.
  if (!origins || (origins.length === 2 && origins.every((one) => one.startsWith("https://"))))
    return origins;
  throw new Error(`${name} takes two https origins, separated by a comma`);
}
