// What electron-builder and the auto-update client are told about an edition.
import { extname } from "node:path";
import type { AppIdentity } from "@ombrelay/foundation/build/build-identity";
import { UNPACKED } from "./bundles.ts";

export const RELEASE_FOLDER = "release";

const entitlements = (names: readonly string[]) => `<?xml version="1.0" encoding="UTF-8"?>
<plist version="1.0">
  <dict>
${names.map((name) => `    <key>com.apple.security.${name}</key>\n    <true/>\n`).join("")}  </dict>
</plist>
`;

/**
 * Under the hardened runtime the web view needs the first, dictation the second, and the agent's
 * `osascript` the third: without it, macOS refuses to control Word or Mail and asks nobody.
 */
const OF_THE_APP = ["cs.allow-jit", "device.audio-input", "automation.apple-events"];

/**
 * The packager signs the engine anew. It is a script runtime, which makes code while it runs and loads
 * packages' native modules, and these don't bear the app's signature.
 */
const OF_ITS_PROGRAMS = [
  ...OF_THE_APP,
  "cs.allow-unsigned-executable-memory",
  "cs.disable-library-validation",
];

/** Files of the packager's project, by name. */
export const ENTITLEMENTS = {
  "entitlements.mac.plist": entitlements(OF_THE_APP),
  "entitlements.mac.inherit.plist": entitlements(OF_ITS_PROGRAMS),
};

type Edition = { identity: AppIdentity; name: string; feed: string; electronVersion: string };

export function packagerSettings({ identity, name, feed, electronVersion }: Edition) {
  const { appId, artifactPrefix, desktopName, scheme } = identity;
  const icons = `resources/${identity.iconFolder}`;
  return {
    appId,
    productName: name,
    electronVersion,
    // The placeholders are the packager's. The updater accepts only files with the edition's prefix.
    artifactName: `${artifactPrefix}-\${os}-\${arch}-\${version}.\${ext}`,
    directories: { app: "app", output: RELEASE_FOLDER },
    // The packager would otherwise take only packages that a package manager has listed.
    files: ["**/*", { from: "node_modules", to: "node_modules" }],
    asarUnpack: UNPACKED.map((entry) => (extname(entry) ? entry : `${entry}/**`)),
    npmRebuild: false,
    // Any program of the member's could debug the app otherwise, and read its tokens. The runtime's
    // other door, running as plain Node, stays open: on Windows a terminal ends through it.
    electronFuses: { enableNodeCliInspectArguments: false },
    extraResources: [{ from: "resources", to: "." }],
    protocols: [{ name, schemes: [scheme] }],
    publish: feed ? { provider: "generic", url: feed } : null,
    // The manifest is "latest" for every version: a channel is a feed of its own.
    detectUpdateChannel: false,
    mac: {
      // The install agent takes the zip.
      target: ["dmg", "zip"],
      icon: `${icons}/icon.icns`,
      category: "public.app-category.productivity",
      hardenedRuntime: true,
      entitlements: "entitlements.mac.plist",
      entitlementsInherit: "entitlements.mac.inherit.plist",
      extendInfo: {
        NSMicrophoneUsageDescription: `${name} uses the microphone when you dictate.`,
        NSAppleEventsUsageDescription: `${name} works in other apps, such as Word, when you ask the agent to.`,
      },
    },
    win: { target: ["nsis"], icon: `${icons}/icon.ico` },
    nsis: { guid: identity.windowsInstallerGuid, differentialPackage: false },
    // The packager's usual AppImage starts only where libfuse2 is installed, which most distributions
    // no longer do, and its desktop entry switches the web view's sandbox off.
    toolsets: { appimage: "1.0.3" },
    linux: {
      target: identity.linuxTargets,
      icon: `${icons}/icon.png`,
      executableName: artifactPrefix,
      category: "Office",
      desktop: { entry: { StartupWMClass: desktopName } },
    },
  };
}

/** The text of "app-update.yml", without which the client downloads nothing. */
export function updateClientSettings({ packageName }: AppIdentity, feed: string): string {
  // The name that the packager gives the folder in its Windows installer.
  const updaterCacheDirName = `${packageName.replaceAll("/", "").toLowerCase()}-updater`;
  return Object.entries({ provider: "generic", url: feed, updaterCacheDirName })
    .map(([key, value]) => `${key}: ${JSON.stringify(value)}\n`)
    .join("");
}
