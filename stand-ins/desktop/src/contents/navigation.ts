// The members of `webContents` that load pages and move through their history.
import { resolve } from "node:path";
import { pathToFileURL } from "node:url";
import type { NavigationHistory, WebContents } from "electron";
import { raise } from "../api/events.ts";
import { apiObject } from "../api/objects.ts";
import { ignoreGone } from "../chromium/connection.ts";
import type { Context } from "../context.ts";
import { followFrames } from "./frames.ts";
import { followLoads } from "./loading.ts";
import { followNavigationStarts } from "./navigation-events.ts";
import type { Page } from "./page.ts";

/**
 * Every member below that starts or stops a navigation calls `beginAppCall` first. That call
 * throws inside a navigation event, and forgets what the page itself last asked for, so that a
 * refusal of that request is not applied to the app's own navigation.
 */
export function navigationMembers(page: Page, { app, changed }: Context) {
  const tree = followFrames(page);
  const starts = followNavigationStarts(page, tree);
  const loads = followLoads(page, tree);
  // Kept from the last read, since `canGoBack` and `canGoForward` must answer at once. Until the
  // first read both are false: 0 > 0 and 0 < -1.
  let history = { ids: [] as number[], index: 0 };

  async function readHistory() {
    const read = await page.send("Page.getNavigationHistory").catch(ignoreGone);
    if (!read) return;
    // Every target begins on a blank page, which is no part of the app's history.
    const skipped = read.entries.length > 1 && read.entries[0]?.url === "about:blank" ? 1 : 0;
    const ids = read.entries.slice(skipped).map(({ id }) => id);
    // With entries blank, A, B and a current index of 2, `skipped` is 1: the ids are those of A
    // and B, and the index is 1.
    history = { ids, index: read.currentIndex - skipped };
    changed();
  }

  page.signals.on("committed", readHistory);
  page.contents.on("dom-ready", readHistory);
  page.frames.on("Page.navigatedWithinDocument", async ({ frameId, url }) => {
    const frame = tree.byId(frameId);
    const initiator = page.isLoadPending ? null : frame;
    starts.announce("did-start-navigation", frameId, url, { isSameDocument: true, initiator });
    tree.setUrl(frameId, url);
    // Awaited so that a listener of the event below finds the new history. The page may be
    // destroyed meanwhile, hence the check.
    await readHistory();
    if (!page.isDestroyed)
      raise(page.contents, "did-navigate-in-page", {}, url, frame === tree.main);
  });

  function loadURL(url: string) {
    starts.beginAppCall("loadURL");
    return loads.load(url);
  }

  function reload(ignoreCache: boolean) {
    starts.beginAppCall("reload");
    // Reloading a crashed page would leave it unable to pause, which synchronous calls need.
    if (page.trouble === "crashed" && page.url) void loads.load(page.url);
    else page.send("Page.reload", { ignoreCache }).catch(ignoreGone);
  }

  function go(offset: number) {
    starts.beginAppCall(offset < 0 ? "goBack" : "goForward");
    // Past either end the lookup gives undefined and nothing happens: at index 0, going back reads
    // `ids[-1]`. The index itself moves only with the next read.
    const entryId = history.ids[history.index + offset];
    if (entryId === undefined) return;
    page.send("Page.navigateToHistoryEntry", { entryId }).catch(ignoreGone);
  }

  return {
    mainFrame: tree.main,
    loadURL,
    loadFile(file, { hash = "", search = "", query } = {}) {
      const url = pathToFileURL(resolve(app.getAppPath(), file));
      // A `query` wins over `search`. Assigning to the URL runs its setters, which add the
      // separators: hash "a" with query { x: "1" } ends in "?x=1#a".
      const parts = { hash, search: query ? String(new URLSearchParams(query)) : search };
      return loadURL(Object.assign(url, parts).href);
    },
    reload: () => reload(false),
    reloadIgnoringCache: () => reload(true),
    stop() {
      starts.beginAppCall("stop");
      // Rejects a pending `loadURL` with ERR_ABORTED right here, without waiting for Chromium to
      // report the stop.
      loads.abort();
      page.send("Page.stopLoading").catch(ignoreGone);
    },
    getURL: () => page.url,
    isLoading: () => loads.state.isLoading,
    isLoadingMainFrame: () => loads.state.isLoading,
    isWaitingForResponse: () => loads.state.isWaitingForResponse,
    navigationHistory: apiObject<NavigationHistory>("webContents.navigationHistory", {
      canGoBack: () => history.index > 0,
      canGoForward: () => history.index < history.ids.length - 1,
      goBack: () => go(-1),
      goForward: () => go(1),
    }),
  } satisfies Partial<WebContents>;
}
