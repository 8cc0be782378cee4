// What a page may use of the computer. Both rules are allow-lists, so a permission that the web view
// introduces later is refused.
import type { BrowserWindow, Session, WebContents } from "electron";

const ALLOWED_BROWSER_PANEL_PERMISSIONS = ["fullscreen", "clipboard-sanitized-write"];

type PermissionSession = Pick<Session, "setPermissionRequestHandler" | "setPermissionCheckHandler">;

/** App windows get the microphone, for voice mode, and may write to the clipboard. */
export function installMediaPermissionHandlers(
  session: PermissionSession,
  liveAppWindows: () => Pick<BrowserWindow, "webContents">[],
) {
  const isAppPage = (contents: WebContents | null, origin: string) =>
    liveAppWindows().some((window) => window.webContents === contents) &&
    isLocalRendererOrigin(origin);

  session.setPermissionRequestHandler((contents, permission, answer, details) => {
    answer(isAppPage(contents, details.requestingUrl) && appPageMayUse(permission, details));
  });
  session.setPermissionCheckHandler(
    (contents, permission, origin, details) =>
      isAppPage(contents, origin) && appPageMayUse(permission, details),
  );
}

/** Browser tabs show any web page: they get full screen for videos, and their copy buttons work. */
export function installBrowserPanelPermissionHandlers(
  session: PermissionSession & Pick<Session, "setDevicePermissionHandler">,
) {
  const allows = (permission: string) => ALLOWED_BROWSER_PANEL_PERMISSIONS.includes(permission);
  session.setPermissionRequestHandler((_contents, permission, answer) =>
    answer(allows(permission)),
  );
  session.setPermissionCheckHandler((_contents, permission) => allows(permission));
  session.setDevicePermissionHandler(() => false);
}

function appPageMayUse(permission: string, details: object): boolean {
  if (permission === "clipboard-sanitized-write") return true;
  if (permission !== "media" && permission !== "audioCapture") return false;
  // A check names one kind, a request a list of them.
  const { mediaType, mediaTypes = [] } = details as { mediaType?: string; mediaTypes?: string[] };
  if (mediaTypes.includes("video")) return false;
  return mediaType ? mediaType === "audio" : mediaTypes.includes("audio");
}

function isLocalRendererOrigin(origin: string | undefined): boolean {
  const text = origin?.trim();
  if (!text) return true;
  const url = URL.parse(text);
  if (!url) return false;
  return url.protocol === "file:" || ["127.0.0.1", "localhost", "[::1]"].includes(url.hostname);
}
