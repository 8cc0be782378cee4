// The environment that the app is started in.
import { delimiter, dirname, join } from "node:path";
import { APP_IDENTITY } from "@ombrelay/foundation/build/build-identity";
import { trustSwitch } from "@ombrelay/foundation/build/trust-switches";
import { cacheFolder } from "@ombrelay/foundation/files/development-cache";
import { defaultUserData, resolveRoots } from "@ombrelay/foundation/layout/folder-layout";
import type { Environment } from "@ombrelay/foundation/process/environment-values";
import type { Cloud } from "cloud-stand-in";
import { ROOT } from "./places.ts";

/** The platform's folder variables lead out of the home folder. The key is the cloud's secret. */
const SET_ASIDE = /^(XDG_.*|APPDATA|LOCALAPPDATA|STAND_IN_MODEL_KEY)$/i;

type Needs = {
  callers: Environment;
  home: string;
  cloud: Cloud;
  /** For a run from sources. A test build has the page, the engine and the addresses in it. */
  sources?: { pageUrl: string; callbackPort: number };
  compileCache?: string;
};

export function appEnvironment({
  callers,
  home,
  cloud,
  sources,
  // Everything runs from its sources, and most of a start would be spent compiling those.
  compileCache = cacheFolder("compiled"),
}: Needs): Environment {
  const standIns = sources && {
    OMBRELAY_START_URL: sources.pageUrl,
    OMBRELAY_OPENCODE_BIN: join(ROOT, "node_modules", ".bin", "opencode-stand-in"),
    BRIVANE_UPSTREAM_BASE: cloud.modelApi,
    BRIVANE_UPLOAD_ORIGIN: cloud.rail.uploadOrigin,
    BRIVANE_OIDC_ISSUER: cloud.signIn,
    BRIVANE_OIDC_CLIENT_ID: cloud.clientId,
    BRIVANE_OIDC_CALLBACK_PORT: sources.callbackPort ? String(sources.callbackPort) : undefined,
    BRIVANE_TESSEL_API_URL: new URL(cloud.platform).origin,
    BRIVANE_CONSOLE_URL: new URL(cloud.platform).origin,
    OMBRELAY_GITHUB_API_BASE: cloud.github.api,
    OMBRELAY_GITHUB_RAW_BASE: cloud.github.raw,
  };
  const passedOn = Object.entries(callers).filter(([name]) => !SET_ASIDE.test(name));
  // Windows spells it "Path".
  const path = passedOn.find(([name]) => name.toUpperCase() === "PATH");
  return {
    ...standIns,
    BRIVANE_TELEMETRY_URL: new URL(cloud.platform).origin,
    // No "git commit" of the agent's may reach the repository that the data folder may lie in.
    GIT_CEILING_DIRECTORIES: home,
    NODE_COMPILE_CACHE: compileCache,
    ...Object.fromEntries(passedOn),
    HOME: home,
    USERPROFILE: home,
    // The engine's command runs on the same Node.
    [path?.[0] ?? "PATH"]: [dirname(process.execPath), path?.[1]].filter(Boolean).join(delimiter),
  };
}

/** Where the app will keep its files in that environment. */
export function rootsOfApp(env: Environment, home: string, edition = APP_IDENTITY) {
  const place = { platform: process.platform, env, home };
  const usual = trustSwitch.devMode(env) ? edition.devAppId : edition.appId;
  const identity = trustSwitch.appIdentifier(env) ?? usual;
  return resolveRoots({ ...place, userData: defaultUserData({ ...place, identity }) });
}
