// Raises a page's navigation events, and holds back at the gate what the app refuses.
import { raise } from "../api/events.ts";
import { ignoreGone } from "../chromium/connection.ts";
import type { HeldRequest, Verdict } from "../chromium/gate.ts";
import type { FrameTree } from "./frames.ts";
import type { Page } from "./page.ts";

const withoutFragment = (url: string) => url.split("#", 1)[0];
const passesGate = (url: string) => /^(https?|file):/.test(url);

export function followNavigationStarts(page: Page, tree: FrameTree) {
  /** By frame: the navigation that the page itself asked for last. */
  const requested = new Map<string, { url: string; isRefused: boolean }>();
  let depth = 0;

  function announce(name: string, frameId: string, address: string, details = {}): boolean {
    if (page.isDestroyed) return true;
    const url = page.schemes.toApp(address);
    const frame = tree.byId(frameId);
    const isMainFrame = frame === tree.main;
    const fields = { url, isMainFrame, isSameDocument: false, frame, initiator: null, ...details };
    depth++;
    const isRefused = raise(page.contents, name, fields, url, fields.isSameDocument, isMainFrame);
    depth--;
    return isRefused;
  }

  // Chromium reports this before the request reaches the gate.
  page.frames.on("Page.frameRequestedNavigation", ({ frameId, url, disposition }, session) => {
    // A window that is opened blank asks for the page that it has already.
    const staysBlank = frameId === page.target?.id && url === "about:blank" && page.url === url;
    if (disposition !== "currentTab" || staysBlank) return;
    const initiator = tree.byId(frameId);
    announce("did-start-navigation", frameId, url, { initiator });
    const isRefused =
      announce("will-frame-navigate", frameId, url, { initiator }) ||
      (initiator === tree.main && announce("will-navigate", frameId, url, { initiator }));
    requested.set(frameId, { url, isRefused });
    if (isRefused && !passesGate(url) && initiator === tree.main) {
      session.send("Page.stopLoading").catch(ignoreGone);
    }
  });

  page.events.on("Page.frameStartedNavigating", ({ frameId, url, navigationType }) => {
    // One within the document is announced when it has happened.
    if (/samedocument/i.test(navigationType) || frameId !== page.target?.id) return;
    if (requested.get(frameId)?.url !== url) announce("did-start-navigation", frameId, url);
  });
  page.frames.on("Page.frameNavigated", ({ frame }) => requested.delete(frame.id));

  function judge(held: HeldRequest): Verdict | undefined {
    const { frameId, request, resourceType, responseStatusCode, responseErrorReason } = held;
    const isResponse = responseStatusCode !== undefined || responseErrorReason !== undefined;
    if (resourceType !== "Document" || isResponse || !tree.byId(frameId)) return undefined;
    const url = request.url + (request.urlFragment ?? "");
    if (held.redirectedRequestId) {
      if (announce("will-redirect", frameId, url)) return { fail: "Aborted" };
      announce("did-redirect-navigation", frameId, url);
      return undefined;
    }
    const asked = requested.get(frameId);
    const isRefused = asked?.isRefused && withoutFragment(asked.url) === request.url;
    return isRefused ? { fail: "Aborted" } : undefined;
  }

  page.signals.once("attached", ({ browser }) => {
    // First, since Chromium shows an error page in place of a page whose navigation is blocked by
    // any other check. A refused one leaves the page as it is.
    const check = { patterns: [], judge, goesFirst: true };
    const added = browser.gate.add(check).catch(ignoreGone);
    page.signals.once("closed", () => added.then((remove) => remove?.()).catch(ignoreGone));
  });

  return {
    announce,
    /** Call before the app starts or stops a navigation. */
    beginAppCall(name: string) {
      if (depth > 0) {
        throw new Error(
          `${name}() inside a navigation event can crash the real runtime: defer it.`,
        );
      }
      requested.delete(page.target?.id ?? "");
    },
  };
}
