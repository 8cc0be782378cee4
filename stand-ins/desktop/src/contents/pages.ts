// Makes pages from their features, finds them again, and ends them.
import type { WebContents, WebPreferences } from "electron";
import { raise } from "../api/events.ts";
import { addMembers, apiStatics, lacking } from "../api/objects.ts";
import type { Target } from "../chromium/browser.ts";
import { ignoreGone } from "../chromium/connection.ts";
import type { Context } from "../context.ts";
import type { Sessions } from "../session/sessions.ts";
import { type ContentsFeature, createPage, type Page } from "./page.ts";

/** The partition of the member's browser, whose pages and windows the app never sees. */
export const FOREIGN_PARTITION = "the member's browser";
export const isForeign = (page: Page) => page.partition.name === FOREIGN_PARTITION;

type Needs = Context & { sessions: Sessions; features: ContentsFeature[] };
export type Pages = ReturnType<typeof createPages>;

export function createPages({ app, sessions, features, changed, schemes }: Needs) {
  const pages = new Map<number, Page>();
  let lastId = 0;

  /** With `opened`, the page is made around a target that another page has opened. */
  function create(preferences: WebPreferences = {}, opened?: Promise<Target>): Page {
    if (preferences.nodeIntegration || preferences.contextIsolation === false) {
      throw lacking("pages with Node integration or without context isolation");
    }
    const partition = preferences.session
      ? sessions.partitionOf(preferences.session)
      : sessions.partition(preferences.partition ?? "");
    const target =
      opened ??
      partition.open().then((place) => place.browser.createTarget(place.browserContextId));
    const page = createPage({
      id: ++lastId,
      partition,
      schemes,
      preferences,
      target,
      isOpened: !!opened,
    });
    pages.set(page.id, page);

    const own: Partial<WebContents> = {
      id: page.id,
      session: partition.session,
      isDestroyed: () => page.isDestroyed,
      close: (options) =>
        void (options?.waitForBeforeUnload
          ? page.send("Page.close").catch(ignoreGone)
          : close(page)),
      focus: () => void page.signals.emit("focus-wanted"),
      isFocused: () => page.isFocused,
    };
    for (const members of [own, ...features.map((feature) => feature(page))]) {
      addMembers<WebContents>(page.contents, members, () => page.isDestroyed);
    }
    page.signals.once("committed", sessions.markProfileAsUsed);
    page.signals.once("attached", (attached) => followEnd(page, attached));
    if (!isForeign(page)) raise(app, "web-contents-created", {}, page.contents);
    return page;
  }

  function followEnd(page: Page, { id, browser }: Target) {
    const onDestroyed = ({ targetId }: { targetId: string }) => targetId === id && destroy(page);
    browser.events.on("Target.targetDestroyed", onDestroyed);
    page.signals.once("closed", () => browser.events.off("Target.targetDestroyed", onDestroyed));
  }

  /** The page is gone for the app at once; Chromium's follows. */
  function destroy(page: Page) {
    if (page.isDestroyed) return;
    page.isDestroyed = true;
    pages.delete(page.id);
    raise(page.contents, "destroyed");
    page.signals.emit("closed");
    page.ready
      .then(({ id, browser }) => browser.send("Target.closeTarget", { targetId: id }))
      .catch(ignoreGone);
    changed();
  }

  /** As in the real runtime, a page that is asked to close lives until a later turn. */
  async function close(page: Page) {
    await new Promise(setImmediate);
    destroy(page);
  }

  /** Resolves with false where the page holds unsaved text, and the app lets it stay. */
  async function leave(page: Page): Promise<boolean> {
    if (page.trouble || page.isBlocked) return close(page).then(() => true);
    const left = new Promise<boolean>((resolve) => {
      page.signals.once("closed", () => resolve(true)).once("kept", () => resolve(false));
    });
    // Closing is the member's own deed, without which the page would not be asked.
    await page.send("Runtime.evaluate", { expression: "0", userGesture: true }).catch(ignoreGone);
    await page.send("Page.close").catch(ignoreGone);
    return left;
  }

  const visible = () => [...pages.values()].filter((page) => !isForeign(page));
  return {
    create,
    close,
    leave,
    destroy,
    all: () => [...pages.values()],
    byId: (id: number) => pages.get(id),
    webContents: apiStatics<typeof Electron.WebContents>("webContents", {
      getAllWebContents: () => visible().map((page) => page.contents),
      getFocusedWebContents: () => visible().find((page) => page.isFocused)?.contents ?? null,
      fromId: (id) => visible().find((page) => page.id === id)?.contents,
    }),
  };
}
