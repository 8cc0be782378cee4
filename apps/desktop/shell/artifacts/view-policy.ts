// The restrictions on a published artifact's view. The console's headers sandbox the artifact;
// these keep the whole view away from the app, the machine and the network, whatever the console
// serves.
import type { Session, WebPreferences } from "electron";
import { isWebUrl, onConsole } from "./console-links.ts";

/** No UDP except through a proxy, so a page learns no address of the machine. */
export const ARTIFACT_WEBRTC_IP_POLICY = "disable_non_proxied_udp";

/** The one permission a page may have. The web view asks for it only after a gesture. */
const CLIPBOARD_WRITE = "clipboard-sanitized-write";

const INLINE_SCHEMES = ["about:", "data:", "blob:"];

/** In memory only. Partitions share no renderer, so a page that loops freezes only its own view. */
export const artifactPartitionName = (id: string) => `brivane-artifacts-${id}`;

/** Without a bridge script: the view has no channel to the app. */
export const artifactViewWebPreferences = (id: string): WebPreferences => ({
  partition: artifactPartitionName(id),
  sandbox: true,
  contextIsolation: true,
  nodeIntegration: false,
  nodeIntegrationInSubFrames: false,
  webviewTag: false,
  webSecurity: true,
  allowRunningInsecureContent: false,
  spellcheck: false,
});

type Asked = { url: string; consoleOrigin: string | null };

/** "external" is the member's own browser. */
export function decideFrameNavigation(asked: Asked & { isMainFrame: boolean }) {
  const parsed = URL.parse(asked.url);
  if (!parsed || !asked.consoleOrigin) return "deny";
  if (onConsole(asked.url, asked.consoleOrigin)) return "allow";
  if (asked.isMainFrame) return isWebUrl(parsed) ? "external" : "deny";
  return INLINE_SCHEMES.includes(parsed.protocol) ? "allow" : "deny";
}

/** The origins are the configured one and the one that the entry named; a gateway makes them differ. */
export function decideArtifactRequest(asked: { url: string; consoleOrigins: (string | null)[] }) {
  const isInline = INLINE_SCHEMES.includes(URL.parse(asked.url)?.protocol ?? "");
  const allows = (origin: string | null) => origin && (isInline || onConsole(asked.url, origin));
  return asked.consoleOrigins.some(allows) ? "allow" : "cancel";
}

/** The view never opens a window. The opener of "external" takes only web and mail addresses. */
export const decideWindowOpen = ({ url, consoleOrigin }: Asked) =>
  !URL.canParse(url) || !consoleOrigin || onConsole(url, consoleOrigin) ? "deny" : "external";

/** Must run before the partition's first request: without handlers it grants most permissions. */
export function installArtifactSessionPolicy(partition: Session) {
  partition.setPermissionRequestHandler((_page, permission, decide) =>
    decide(permission === CLIPBOARD_WRITE),
  );
  partition.setPermissionCheckHandler((_page, permission) => permission === CLIPBOARD_WRITE);
  partition.setDevicePermissionHandler(() => false);
  partition.on("will-download", (event) => event.preventDefault());
}
