// The application menu as a function of its state: one form for macOS, one for Windows and Linux.
import type { MacMenuState, MenuAction, MenuZoom } from "@ombrelay/types/desktop/menu";
import type { MenuItemConstructorOptions as Item } from "electron";
import type { ENGLISH_MENU_WORDS, MenuWords } from "./menu-words.ts";

/**
 * What a template is built from. Both forms read it without changing it, so a change shows only
 * when a template is built again from a new state.
 */
export type MenuState = {
  appName: string;
  settingsShown: boolean;
  /**
   * Read by the macOS form only.
   */
  mac: MacMenuState;
  words: MenuWords;
};

/**
 * Most of these are handed to items as bare functions, so they must work without `this`. Those
 * that need an argument, runAction and zoom, are wrapped at the item instead.
 */
export type MenuClicks = {
  openSettings(): unknown;
  checkForUpdates(): unknown;
  toggleSidebar(): unknown;
  zoom(step: MenuZoom): unknown;
  runAction(action: MenuAction): unknown;
  openNewWindow(): unknown;
  openWebsite(): unknown;
  openDocs(): unknown;
  openLegalNotices(): unknown;
};

/**
 * Ties each item to a key of the English words, so a misspelt key fails the type check.
 */
type WordKey = keyof typeof ENGLISH_MENU_WORDS;
type Role = NonNullable<Item["role"]>;

/**
 * One shared object, because menu() recognizes a separator by identity. A second object of the
 * same shape would not be tidied away.
 */
const SEPARATOR: Item = { type: "separator" };

/**
 * The app's own menu has to come first, since macOS takes the first entry for it. Items made with
 * action are disabled until the page is ready, while settings, updates, the sidebar and zoom stay
 * enabled. A flag that is off leaves false in the list, which menu() removes.
 */
export function macTemplate(state: MenuState, on: MenuClicks): Item[] {
  const { appName, settingsShown, mac, words } = state;
  const { item, system, systemItems, newWindow, viewItems } = itemMakers(state, on);
  const action = (key: WordKey, id: MenuAction, accelerator?: string): Item => ({
    ...item(key, () => on.runAction(id), accelerator),
    enabled: mac.ready,
  });
  return [
    menu({ label: appName }, [
      system("about"),
      item("checkForUpdates", on.checkForUpdates),
      SEPARATOR,
      settingsShown && item("openSettings", on.openSettings, "Command+,"),
      SEPARATOR,
      system("services"),
      SEPARATOR,
      ...systemItems("hide", "hideOthers", "unhide"),
      SEPARATOR,
      system("quit"),
    ]),
    menu({ label: words.file }, [
      newWindow,
      action("newChat", "new-chat", "Command+N"),
      action("newProject", "new-project"),
      SEPARATOR,
      system("close", words["closeWindow"]),
    ]),
    menu({ label: words.edit }, [
      ...systemItems("undo", "redo"),
      SEPARATOR,
      ...systemItems("cut", "copy", "paste", "pasteAndMatchStyle", "delete", "selectAll"),
      SEPARATOR,
      action("searchChats", "search-chats", "Command+Shift+F"),
      action("allActions", "all-actions", "Command+K"),
      SEPARATOR,
      menu({ label: words.speech }, systemItems("startSpeaking", "stopSpeaking")),
      SEPARATOR,
      settingsShown && item("openSettings", on.openSettings),
    ]),
    menu({ label: words.view }, [
      item(mac.sidebarOpen ? "hideSidebar" : "showSidebar", on.toggleSidebar, "CommandOrControl+B"),
      SEPARATOR,
      mac.artifacts && action("artifacts", "artifacts"),
      action("projects", "projects"),
      action("extensions", "extensions"),
      SEPARATOR,
      ...viewItems,
    ]),
    menu({ label: words.window }, [
      ...systemItems("minimize", "zoom"),
      SEPARATOR,
      system("front"),
      SEPARATOR,
      system("window"),
    ]),
    menu(system("help"), [
      item("website", on.openWebsite),
      SEPARATOR,
      action("gettingStarted", "getting-started"),
      mac.docs && item("documentation", on.openDocs),
      mac.feedback && action("reportBug", "report-bug"),
      mac.feedback && action("requestFeature", "request-feature"),
      mac.support && action("getSupport", "get-support"),
      action("keyboardShortcuts", "keyboard-shortcuts"),
      SEPARATOR,
      item("legalNotices", on.openLegalNotices),
    ]),
  ];
}

/**
 * Settings brings its own separator along. Were the separator always listed, it would remain
 * between New Window and Close when settings are hidden, because menu() only drops one that has
 * another or nothing behind it.
 */
export function windowsAndLinuxTemplate(state: MenuState, on: MenuClicks): Item[] {
  const { settingsShown, words } = state;
  const { item, system, systemItems, newWindow, viewItems } = itemMakers(state, on);
  return [
    menu({ label: words.file }, [
      newWindow,
      ...(settingsShown ? [item("settings", on.openSettings, "Control+,"), SEPARATOR] : []),
      system("close"),
    ]),
    menu({ label: words.edit }, [
      ...systemItems("undo", "redo"),
      SEPARATOR,
      ...systemItems("cut", "copy", "paste", "delete"),
      SEPARATOR,
      system("selectAll"),
    ]),
    menu({ label: words.view }, [
      item("toggleSidebar", on.toggleSidebar, "CommandOrControl+B"),
      SEPARATOR,
      ...viewItems,
    ]),
    menu({ label: words.window }, systemItems("minimize", "zoom", "close")),
    menu(system("help"), [
      item("checkForUpdates", on.checkForUpdates),
      SEPARATOR,
      item("docs", on.openDocs),
      item("legalNotices", on.openLegalNotices),
    ]),
  ];
}

/**
 * Makes the helpers for one build: they hold that state's words and name, so each template calls
 * this anew. It also builds the items that both forms share.
 */
function itemMakers({ appName, words }: MenuState, on: MenuClicks) {
  // The label is used as it stands. Only system fills in {appName}, so that placeholder has no
  // effect in the words used here.
  const item = (key: WordKey, click: () => unknown, accelerator?: string): Item => ({
    label: words[key],
    click,
    ...(accelerator && { accelerator }),
  });
  /** Without a label, the runtime shows its own word for the role. */
  const system = (role: Role, word = words[role]): Item =>
    word ? { role, label: word.replace("{appName}", () => appName) } : { role };
  // The arrow matters: passed directly to map, system would receive the index as its word.
  const systemItems = (...roles: Role[]) => roles.map((role) => system(role));

  return {
    item,
    system,
    systemItems,
    newWindow: item("newWindow", on.openNewWindow, "CmdOrCtrl+Shift+N"),
    viewItems: [
      ...systemItems("reload", "forceReload", "toggleDevTools"),
      SEPARATOR,
      // Not the runtime's zoom roles: the page zooms itself, so that its saved setting stays true.
      item("actualSize", () => on.zoom("reset"), "CommandOrControl+0"),
      item("zoomIn", () => on.zoom("in"), "CommandOrControl+Plus"),
      item("zoomOut", () => on.zoom("out"), "CommandOrControl+-"),
      SEPARATOR,
      system("togglefullscreen"),
    ],
  };
}

/** Leaves out the items that are not offered, and the separators that then separate nothing. */
function menu(head: Item, entries: (Item | false)[]): Item {
  // False entries must go first, or one between two separators would hide them from each other.
  // Then a separator stays only if something else follows: item, separator, separator, item keeps
  // one, and a separator at the end is dropped. One at the start would stay, so each list begins
  // with an item that is always offered.
  const submenu = entries
    .filter((entry) => entry !== false)
    .filter((entry, at, all) => entry !== SEPARATOR || (all[at + 1] ?? SEPARATOR) !== SEPARATOR);
  return { ...head, submenu };
}
