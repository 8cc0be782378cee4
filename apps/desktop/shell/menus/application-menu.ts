// The one native menu. The page owns its words and what it offers; each change rebuilds it whole.
import { isDeepStrictEqual } from "node:util";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import type { MacMenuState } from "@ombrelay/types/desktop/menu";
import type { BrowserWindow, MenuItemConstructorOptions } from "electron";
import { type Push, pushTo } from "../bridge/push.ts";
import { reveal } from "../windows/bring-forward.ts";
import {
  type MenuClicks,
  type MenuState,
  macTemplate,
  windowsAndLinuxTemplate,
} from "./menu-template.ts";
import { ENGLISH_MENU_WORDS } from "./menu-words.ts";

type MenuBarWindow = Pick<BrowserWindow, "setAutoHideMenuBar" | "setMenuBarVisibility">;

type Needs = {
  platform: NodeJS.Platform;
  appName: string;
  websiteUrl: string;
  docsUrl: string;
  legalNoticesPath: string;
  /** Makes the template the app's menu. */
  setMenu(template: MenuItemConstructorOptions[]): void;
  /** Every open window, pane windows included. */
  allWindows(): MenuBarWindow[];
  /** The page of the window used last. */
  pageInFront(): object | undefined;
  /** The window used last, or a new one once its page has loaded. */
  getWindow(): Promise<BrowserWindow>;
  openNewWindow(): unknown;
  openUrl(url: string): unknown;
  /** Resolves to why the file was not opened, or to "". */
  openFile(path: string): Promise<string>;
};

export type ApplicationMenu = ReturnType<typeof createApplicationMenu>;

export function createApplicationMenu(needs: Needs) {
  const isMac = needs.platform === "darwin";
  const clicks = menuClicks(needs);
  let isVisible = isMac;
  let state: MenuState = {
    appName: needs.appName,
    settingsShown: true,
    mac: {
      ready: false,
      artifacts: false,
      docs: true,
      feedback: true,
      support: true,
      sidebarOpen: true,
    },
    words: ENGLISH_MENU_WORDS,
  };

  function install(): void {
    needs.setMenu((isMac ? macTemplate : windowsAndLinuxTemplate)(state, clicks));
  }

  /** Rebuilds only for a real change, because a rebuild closes a menu the member has open. */
  function update(change: Partial<MenuState>) {
    const next = { ...state, ...change };
    if (isDeepStrictEqual(next, state)) return;
    state = next;
    install();
  }

  /** What each window's page offers on macOS, where all windows share the menu. */
  const macStates = new WeakMap<object, MacMenuState>();

  /** To be called whenever another window is the one used last. */
  function followWindowInFront(): void {
    const page = needs.pageInFront();
    // A page that has said nothing yet can't run any action.
    if (isMac && page) update({ mac: macStates.get(page) ?? { ...state.mac, ready: false } });
  }

  function applyVisibility(window: MenuBarWindow): void {
    if (isMac) return;
    window.setAutoHideMenuBar(false);
    window.setMenuBarVisibility(isVisible);
  }

  return {
    install,
    applyVisibility,
    followWindowInFront,

    setVisible(visible: unknown): boolean {
      isVisible = visible === true;
      for (const window of needs.allWindows()) applyVisibility(window);
      return isVisible;
    },

    setAppName(name: unknown): string {
      state = { ...state, appName: (typeof name === "string" && name.trim()) || needs.appName };
      install();
      return state.appName;
    },

    setSettingsShown(shown: unknown): boolean {
      update({ settingsShown: shown === true });
      return state.settingsShown;
    },

    setMacMenuState(page: object, given: unknown): MacMenuState {
      if (!isMac) return state.mac;
      const flags = Object.entries(fieldsOf(given)).filter(
        ([key, value]) => Object.hasOwn(state.mac, key) && typeof value === "boolean",
      );
      const next = { ...(macStates.get(page) ?? state.mac), ...Object.fromEntries(flags) };
      macStates.set(page, next);
      followWindowInFront();
      return next;
    },

    setText(given: unknown): void {
      if (given === undefined || given === null) throw new Error("The menu's words are required.");
      const words = Object.entries(fieldsOf(given)).filter(
        (entry): entry is [string, string] => typeof entry[1] === "string" && entry[1] !== "",
      );
      update({ words: { ...state.words, ...Object.fromEntries(words) } });
    },
  };
}

function menuClicks(needs: Needs): MenuClicks {
  const tellPage = async (...push: Push) => pushTo(await needs.getWindow(), ...push);

  async function showAndTellPage(...push: Push) {
    const window = await needs.getWindow();
    reveal(window);
    pushTo(window, ...push);
  }

  return {
    openSettings: () => showAndTellPage("ombrelay:menu:openSettings"),
    checkForUpdates: () => showAndTellPage("ombrelay:menu:checkForUpdates"),
    runAction: (action) => showAndTellPage("ombrelay:menu:action", action),
    toggleSidebar: () => tellPage("ombrelay:menu:toggleSidebar"),
    zoom: (step) => tellPage("ombrelay:menu:zoom", step),
    openNewWindow: () => needs.openNewWindow(),
    openWebsite: () => needs.openUrl(needs.websiteUrl),
    openDocs: () => needs.openUrl(needs.docsUrl),
    async openLegalNotices() {
      const refusal = await needs.openFile(needs.legalNoticesPath);
      if (refusal) console.warn("[shell] could not open the legal notices:", refusal);
    },
  };
}
