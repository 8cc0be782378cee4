// The three menus that open in the overlay, and what their rows do.
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import type { PanelText } from "@ombrelay/types/desktop/browser";
import type { BrowserWindow, ContextMenuParams, View, WebContents } from "electron";
import { pushTo } from "../../bridge/push.ts";
import { windowZoomOf } from "../../windows/native-views.ts";
import { isWebAddress } from "../addresses.ts";
import { normalizeMenuOverlayPoint } from "./geometry.ts";
import type { MenuOverlay } from "./overlay.ts";
import { editMenuItems, messageMenuItems, type Surface, tabMenuItems } from "./rows.ts";

export type MenuNeeds = {
  platform: NodeJS.Platform;
  /** The app window used last. */
  getWindow(): BrowserWindow | undefined;
  writeClipboard(text: string): Promise<unknown>;
  openExternalUrl(url: string): Promise<unknown>;
};

type Needs = MenuNeeds & { overlay: Pick<MenuOverlay, "presentMenuOverlay">; text: PanelText };

type EditMenuPlace = {
  surface: Surface;
  host(): BrowserWindow | undefined;
  /** The native view that shows the page; none for a window's own page. */
  view?: View;
};

type MenuTab = { tabId: string; url: string; close(): void; closeAll(): void };

type EditCommand = "undo" | "redo" | "cut" | "copy" | "paste" | "selectAll";

const EDIT_COMMANDS = new Map<string, EditCommand>([
  ["undo", "undo"],
  ["redo", "redo"],
  ["cut", "cut"],
  ["copy", "copy"],
  ["paste", "paste"],
  ["select-all", "selectAll"],
]);

const logFailure = (error: unknown) => console.warn("[browser] a menu failed", error);

export type Menus = ReturnType<typeof createMenus>;

export function createMenus({ overlay, text, platform, getWindow, ...system }: Needs) {
  async function runEditMenuItem(id: string | null, page: WebContents, at?: ContextMenuParams) {
    if (id === null || page.isDestroyed()) return;
    // The overlay took the focus, but left the selection and the caret as they were.
    page.focus();
    const command = EDIT_COMMANDS.get(id);
    if (command) page[command]();
    if (at && id === "copy-image") page.copyImageAt(at.x, at.y);
    if (at && id === "copy-link") await system.writeClipboard(at.linkURL);
  }

  async function showEditMenu(page: WebContents, place: EditMenuPlace, at: ContextMenuParams) {
    const host = place.host();
    // So a right-click by the agent in its own tab never shows the member a menu.
    if (!host || host.isDestroyed() || !host.isFocused()) return;
    const items = editMenuItems(at, place.surface, text, platform);
    if (items.length === 0) return;
    const corner = place.view?.getBounds() ?? { x: 0, y: 0 };
    const chosen = await overlay.presentMenuOverlay({
      id: `edit-menu:${Date.now()}`,
      source: "page",
      label: text.textMenu,
      items,
      pointer: at.menuSourceType !== "keyboard",
      host,
      point: { x: at.x + corner.x, y: at.y + corner.y },
      origin: page,
    });
    await runEditMenuItem(chosen, page, at);
  }

  async function showTabMenu(tab: MenuTab, point: unknown, pointer: boolean) {
    const { tabId, url } = tab;
    const host = getWindow();
    if (!host) return;
    const chosen = await overlay.presentMenuOverlay({
      id: `tab-menu:${tabId}:${Date.now()}`,
      source: "tab",
      label: text.tabMenu,
      items: tabMenuItems(url, text),
      pointer,
      host,
      point: normalizeMenuOverlayPoint(point, windowZoomOf(host)),
      tabId,
    });
    if (chosen === "close-tab") tab.close();
    if (chosen === "close-all-tabs") tab.closeAll();
    if (chosen === "open-external" && isWebAddress(url)) await system.openExternalUrl(url);
    if (chosen === "copy-url" && url) {
      await system.writeClipboard(url);
      // The menu has closed, so the window says that it worked.
      pushTo(getWindow(), "ombrelay:browser:link-copied");
    }
  }

  return {
    /** From now on, a right-click that the page doesn't handle itself opens the edit menu. */
    attachEditMenu(page: WebContents, place: EditMenuPlace) {
      page.on("context-menu", (_event, at) => showEditMenu(page, place, at).catch(logFailure));
    },

    showBrowserTabContextMenu(tab: MenuTab, point: unknown, pointer: boolean) {
      showTabMenu(tab, point, pointer).catch(logFailure);
    },

    /** Copy is done here. The window's page does every other row with the returned id. */
    async showMessageMenu(point: unknown, sent: unknown): Promise<string | null> {
      const host = getWindow();
      if (!host) return null;
      const { selected, canCopyMessage, canQuote, canBranch, openInNewWindow } = fieldsOf(sent);
      const facts = {
        selected: !!selected,
        canCopyMessage: !!canCopyMessage,
        canQuote: canQuote === true,
        canBranch: canBranch === true,
        openInNewWindow: openInNewWindow === true,
      };
      const origin = host.webContents;
      const chosen = await overlay.presentMenuOverlay({
        id: `message-menu:${Date.now()}`,
        source: "page",
        label: text.textMenu,
        items: messageMenuItems(facts, text, platform),
        pointer: true,
        host,
        point: normalizeMenuOverlayPoint(point, windowZoomOf(host)),
        origin,
      });
      await runEditMenuItem(chosen, origin);
      return chosen;
    },
  };
}
