// Native views paint above the window's page and would hide its menus. So one more view, on top of
// everything, shows them. It shows one menu at a time, in whichever window asked last.
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import {
  MENU_OVERLAY_CHANNELS as CHANNELS,
  type OverlayMenu,
} from "@ombrelay/types/desktop/menu-overlay";
import type { Point } from "@ombrelay/types/desktop/native-views";
import type { BrowserWindow, IpcMain, WebContents } from "electron";
import { closePage, detachView, zoomFactorOf } from "../../windows/native-views.ts";
import { menuOverlayBounds } from "./geometry.ts";
import { createOverlayPage, type OverlayPage, type OverlayPageNeeds } from "./overlay-page.ts";

export type MenuRequest = Omit<OverlayMenu, "theme"> & {
  host: BrowserWindow;
  /** In the host's pixels. */
  point: Point;
  /** The browser tab that the menu is about. */
  tabId?: string;
  /** The page that gets the keyboard back when the member leaves the menu. */
  origin?: WebContents;
};

type Shown = MenuRequest & { answer(itemId: string | null): void };

export type OverlayNeeds = OverlayPageNeeds & { isDarkTheme(): boolean };
type Needs = OverlayNeeds & {
  /** An agent's clicks and keys reach the page of its tab as the member's do. */
  isAgentsTurn(page: WebContents): boolean;
};
export type MenuOverlay = ReturnType<typeof createMenuOverlay>;

export function createMenuOverlay(needs: Needs) {
  let page: OverlayPage | undefined;
  let shown: Shown | undefined;

  function ensurePage(): OverlayPage {
    if (page) return page;
    const made = createOverlayPage(needs);
    // A click anywhere else, also in a view that has no bridge script to tell of it.
    made.contents.on("blur", () => page === made && hideMenuOverlay());
    // The next menu loads the page again.
    made.contents.on("render-process-gone", () => page === made && hideMenuOverlay());
    made.contents.once("destroyed", () => page === made && destroy());
    page = made;
    return made;
  }

  function hideMenuOverlay(chosen: string | null = null) {
    const menu = shown;
    if (!menu) return;
    shown = undefined;
    menu.answer(chosen);
    if (!page) return;
    if (!page.contents.isDestroyed()) page.view.setVisible(false);
    detachView(page.view, [menu.host]);
  }

  function destroy() {
    hideMenuOverlay();
    closePage(page?.contents);
    page = undefined;
  }

  function place({ view, contents }: OverlayPage, { host, point, items }: MenuRequest) {
    const room = { window: host.getContentBounds(), zoom: zoomFactorOf(contents) };
    view.setBounds(menuOverlayBounds(point, items, room));
  }

  async function present(menu: Shown) {
    const own = ensurePage();
    // First, so that the focus lost on the way out of its former window doesn't close the new menu.
    hideMenuOverlay();
    shown = menu;
    place(own, menu);
    own.view.setVisible(true);
    menu.host.contentView.addChildView(own.view);

    const isReady = await own.loadAndWait();
    if (shown !== menu) return;
    draw(own, menu);
    if (isReady) return;
    console.warn("[menu-overlay] renderer did not signal readiness before show");
    // What was sent before the page had its bridge script is lost.
    if ((await own.readiness()) && shown === menu) draw(own, menu);
  }

  function draw(own: OverlayPage, menu: Shown) {
    if (menu.host.isDestroyed()) return hideMenuOverlay();
    // The page's zoom is known only once it has loaded.
    place(own, menu);
    const { id, source, label, items, pointer } = menu;
    const theme = needs.isDarkTheme() ? "dark" : "light";
    own.contents.send(CHANNELS.show, { id, source, label, items, theme, pointer });
    own.contents.focus();
  }

  /** These messages pass no guard, so each handler checks its sender. */
  function listen(ipcMain: Pick<IpcMain, "on">) {
    const isOwn = ({ sender }: { sender: WebContents }) => sender === page?.contents;
    ipcMain.on(CHANNELS.ready, (event) => isOwn(event) && page?.markReady());
    ipcMain.on(CHANNELS.dismiss, (event) => {
      // The member's click there takes the focus from the menu, which then closes as well.
      if (!isOwn(event) && !needs.isAgentsTurn(event.sender)) hideMenuOverlay();
    });
    ipcMain.on(CHANNELS.choose, (event, payload) => {
      const { requestId, itemId } = fieldsOf(payload);
      if (isOwn(event) && requestId === shown?.id) hideMenuOverlay(String(itemId));
    });
    ipcMain.on(CHANNELS.close, (event, payload) => {
      const { requestId } = fieldsOf(payload);
      if (!isOwn(event) || (requestId && requestId !== shown?.id)) return;
      const origin = shown?.origin;
      hideMenuOverlay();
      if (origin && !origin.isDestroyed()) origin.focus();
    });
  }

  return {
    listen,
    /** The next menu makes a new view. */
    destroy,
    hide: () => hideMenuOverlay(),
    hideForTab: (tabId: string) => void (shown?.tabId === tabId && hideMenuOverlay()),
    /** Resolves to the id of the chosen row, or to null when the menu closes or is replaced. */
    presentMenuOverlay: (request: MenuRequest) =>
      new Promise<string | null>((answer, fail) => present({ ...request, answer }).catch(fail)),
  };
}
