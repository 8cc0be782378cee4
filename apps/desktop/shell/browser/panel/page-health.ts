// Follows a tab's loads, failures, crashes and hangs, and pushes each change to the windows.
import { BROWSER_DEFAULT_URL } from "@ombrelay/types/desktop/browser";
import type { WebContentsView } from "electron";
import { LOAD_REPLACED, loadFailureReason, type TabFailure } from "../tab-failure.ts";
import { type BrowserTab, livePageOf } from "./tab.ts";

export function followPageHealth(tab: BrowserTab, view: WebContentsView, changed: () => void) {
  const page = view.webContents;

  /** A tab without a page steps aside for the window's page, which says why and offers Reload. */
  function showPage(failure?: TabFailure) {
    tab.failure = failure;
    tab.holdsMembersText = false;
    view.setVisible(!failure);
    changed();
  }

  function setUnresponsive(isUnresponsive: boolean) {
    tab.unresponsive = isUnresponsive;
    changed();
  }

  page.on("did-navigate", (_event, url) => {
    if (url !== BROWSER_DEFAULT_URL) tab.isArriving = false;
    tab.unresponsive = false;
    showPage();
  });
  page.on("did-fail-load", (_event, code, error, url, isMainFrame) => {
    if (!isMainFrame || code === LOAD_REPLACED) return;
    showPage({ status: "failed", reason: loadFailureReason(code), error, url });
  });
  page.on("render-process-gone", (_event, { reason }) => {
    tab.unresponsive = false;
    if (!tab.restarting) return showPage({ status: "crashed", reason: "crashed", error: reason });
    tab.restarting = false;
    // On the next turn: a navigation started inside the page's own event can crash the app.
    setImmediate(() => livePageOf(tab)?.reload());
  });
  page.on("unresponsive", () => setUnresponsive(true));
  page.on("responsive", () => setUnresponsive(false));
  page.on("page-favicon-updated", (_event, icons) => {
    tab.favicon = icons[0];
    changed();
  });
  /** A page of an earlier run may go on loading for ever, and is no longer what was saved. */
  function noteChange() {
    if (tab.restored?.isLoading && page.getURL() !== BROWSER_DEFAULT_URL) tab.restored = undefined;
    changed();
  }
  page.on("did-navigate-in-page", noteChange);
  page.on("page-title-updated", noteChange);
  page.on("did-start-loading", changed);
  page.on("did-stop-loading", changed);
}
