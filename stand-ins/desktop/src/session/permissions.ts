// Chromium doesn't report a page's permission requests. So the app's handlers are asked in advance,
// for each new document, and what they allow is granted to its origin.
import type { Protocol } from "devtools-protocol";
import type { Session } from "electron";
import { callSafely } from "../api/events.ts";
import { ignoreGone } from "../chromium/connection.ts";
import type { ContentsFeature, Page } from "../contents/page.ts";
import type { Partition, SessionFeature } from "./sessions.ts";

type RequestHandler = NonNullable<Parameters<Session["setPermissionRequestHandler"]>[0]>;
type CheckHandler = NonNullable<Parameters<Session["setPermissionCheckHandler"]>[0]>;
type DeviceHandler = NonNullable<Parameters<Session["setDevicePermissionHandler"]>[0]>;
/**
 * The setters store what they are given, so null, which removes a handler, and a handler never set
 * count the same.
 */
type Handlers = {
  request?: RequestHandler | null;
  check?: CheckHandler | null;
  device?: DeviceHandler | null;
};
export type PermissionQuestion = { permission: string; mediaType?: "audio" | "video" };

/**
 * What Chromium can grant, each with the question put to the app. Microphone and camera are both
 * "media" and are asked separately, so the app can allow one of them.
 */
const GRANTS: [Protocol.Browser.PermissionType, PermissionQuestion][] = [
  ["audioCapture", { permission: "media", mediaType: "audio" }],
  ["videoCapture", { permission: "media", mediaType: "video" }],
  ["clipboardSanitizedWrite", { permission: "clipboard-sanitized-write" }],
  ["clipboardReadWrite", { permission: "clipboard-read" }],
  ["notifications", { permission: "notifications" }],
  ["geolocation", { permission: "geolocation" }],
];

export function createPermissions() {
  const handlers = new WeakMap<Partition, Handlers>();

  /** A partition without handlers allows everything, as in the real runtime. */
  function isAllowed(page: Page, { permission, mediaType }: PermissionQuestion): Promise<boolean> {
    // Relies on `sessionFeature` having run for the page's partition, which stores the entry even
    // before a handler is set.
    const { request, check, device } = handlers.get(page.partition)!;
    const { contents, url } = page;
    const origin = originOf(url) ?? "";
    const details = { requestingUrl: url, isMainFrame: true, securityOrigin: origin };
    // The request handler gets `resolve` as its callback and may answer later. Until then the
    // promise is pending.
    return new Promise((resolve) =>
      callSafely(() => {
        // Devices have a handler of their own, and without it the answer is no, unlike the
        // permissions below.
        if (["hid", "serial", "usb"].includes(permission)) {
          const asked = { deviceType: permission, origin } as Parameters<DeviceHandler>[0];
          return resolve(device?.(asked) ?? false);
        }
        const name = permission as never;
        // The check handler is asked only if there is no request handler. With neither, the answer
        // is yes.
        if (!request)
          return resolve(check?.(contents, name, origin, { ...details, mediaType }) ?? true);
        request(contents, name, resolve, {
          ...details,
          ...(mediaType && { mediaTypes: [mediaType] }),
        });
      }),
    );
  }

  // Waits for all answers before it grants, so one slow handler delays the whole list. Pages
  // without an origin, such as "about:blank", are skipped.
  async function grant(page: Page) {
    const origin = originOf(page.url);
    if (!origin) return;
    const answers = await Promise.all(GRANTS.map(([, question]) => isAllowed(page, question)));
    // The answers are in the order of `GRANTS`, so the index joins them: yes to the first and no
    // to the second grants "audioCapture" and leaves out "videoCapture".
    const permissions = GRANTS.filter((_, index) => answers[index]).map(([name]) => name);
    const { browser, browserContextId } = await page.partition.open();
    // Sent even with an empty list, because Chromium denies the origin what the list leaves out.
    await browser.send("Browser.grantPermissions", { origin, permissions, browserContextId });
  }

  const sessionFeature: SessionFeature = (partition) => {
    // The setters change this object in place, so `isAllowed` finds the latest handlers without
    // another entry in the map.
    const own: Handlers = {};
    handlers.set(partition, own);
    return {
      setPermissionRequestHandler: (handler) => void (own.request = handler),
      setPermissionCheckHandler: (handler) => void (own.check = handler),
      setDevicePermissionHandler: (handler) => void (own.device = handler),
    };
  };

  const contentsFeature: ContentsFeature = (page) => {
    // Asked at each commit, so a handler set later takes effect with the next document.
    page.signals.on("committed", () => grant(page).catch(ignoreGone));
    return {};
  };

  return { isAllowed, sessionFeature, contentsFeature };
}

export function originOf(url: string): string | undefined {
  if (url.startsWith("file:")) return "file://";
  const origin = URL.parse(url)?.origin;
  return origin === "null" ? undefined : origin;
}
