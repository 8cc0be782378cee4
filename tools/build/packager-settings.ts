// What electron-builder and the auto-update client are told about an edition.
import type { AppIdentity } from "@ombrelay/foundation/build/build-identity";
import { UNPACKED } from "./bundles.ts";

export const ENTITLEMENTS_FILE = "entitlements.mac.plist";
export const RELEASE_FOLDER = "release";

/**
 * Under the hardened runtime the web view needs the first, dictation the second, and the agent's
 * `osascript` the third: without it, macOS refuses to control Word or Mail and asks nobody.
 */
export const ENTITLEMENTS = `<?xml version="1.0" encoding="UTF-8"?>
<plist version="1.0">
  <dict>
    <key>com.apple.security.cs.allow-jit</key>
    <true/>
    <key>com.apple.security.device.audio-input</key>
    <true/>
    <key>com.apple.security.automation.apple-events</key>
    <true/>
  </dict>
</plist>
`;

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
    asarUnpack: UNPACKED.map((entry) => (entry.endsWith(".mjs") ? entry : `${entry}/**`)),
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
      entitlements: ENTITLEMENTS_FILE,
      entitlementsInherit: ENTITLEMENTS_FILE,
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
