// App windows without a desktop runtime: the real modules around windows that only record calls.
import { EventEmitter } from "node:events";
import type { BrowserWindow, BrowserWindowConstructorOptions } from "electron";
import { createAppWindows } from "../app-windows.ts";
import { createAppearance } from "../appearance.ts";
import { createOwnPages } from "../own-pages.ts";
import { createPopoutWindows } from "../popouts.ts";
import { createWindowRegistry } from "../registry.ts";
import { createWindowOpenRule } from "../window-open.ts";

export const START_URL = "file:///app/index.html";

/**
 * Methods that have no effect here beyond an entry in `calls`, with the name first and the
 * arguments after it.
 */
const RECORDED = [
  ...["show", "focus", "restore", "maximize", "setTitle", "setSkipTaskbar", "setAlwaysOnTop"],
  ...["setTitleBarOverlay", "setVibrancy", "setBackgroundColor"],
];

export type FakeWindow = BrowserWindow & ReturnType<typeof makeWindow>;

/**
 * The cast promises a whole `BrowserWindow`, but only what `makeWindow` defines is there. Code
 * that starts to use another method needs it added below.
 */
export const fakeWindow = (options: BrowserWindowConstructorOptions = {}) =>
  makeWindow(options) as FakeWindow;

function makeWindow(options: BrowserWindowConstructorOptions) {
  const window = new EventEmitter();
  const calls: unknown[][] = [];
  const pushes: unknown[][] = [];
  // One object shared with the contents: `loadURL` writes its `url`, a test may set that directly,
  // and `onOpen` becomes the handler that the code under test installs.
  const page = { url: "", onOpen: (_request: object): Record<string, unknown> => ({}) };
  let destroyed = false;
  const record =
    (name: string) =>
    (...args: unknown[]) =>
      void calls.push([name, ...args]);
  // The flag is set before the events, so listeners already find the window destroyed. "closed" on
  // the window comes before "destroyed" on its contents.
  const destroy = () => {
    destroyed = true;
    window.emit("closed");
    webContents.emit("destroyed");
  };
  const webContents = Object.assign(new EventEmitter(), {
    // Only notes the address. No load event follows, so a test raises those itself.
    loadURL: async (url: string) => void (page.url = url),
    getURL: () => page.url,
    send: (...push: unknown[]) => void pushes.push(push),
    stop: record("stop"),
    isDestroyed: () => destroyed,
    setWindowOpenHandler: (handler: typeof page.onOpen) => void (page.onOpen = handler),
  });
  const { x = 100, y = 100, width = 1180, height = 820 } = options;
  return Object.assign(window, Object.fromEntries(RECORDED.map((name) => [name, record(name)])), {
    options,
    calls,
    pushes,
    page,
    webContents,
    destroy,
    // Always goes through, since nothing here looks at a refusal. To see whether a listener
    // refuses, use `raise` with "close", which leaves the window open.
    close() {
      window.emit("close", { defaultPrevented: false });
      destroy();
    },
    isDestroyed: () => destroyed,
    // Derived from the recorded calls: true from the first `maximize` on. The bounds below stay
    // those given at creation.
    isMaximized: () => calls.some(([name]) => name === "maximize"),
    isMinimized: () => false,
    getBounds: () => ({ x, y, width, height }),
    getNormalBounds: () => ({ x, y, width, height }),
  });
}

/** Raises an event that carries its facts on the event object. Returns whether it was refused. */
export function raise(target: EventEmitter, name: string, facts: object = {}): boolean {
  // `emit` runs its listeners at once, so the answer is settled on return; a refusal after an
  // await would be missed.
  let refused = false;
  target.emit(name, { ...facts, preventDefault: () => (refused = true) });
  return refused;
}

export function fakeDesktop({
  platform = "linux" as NodeJS.Platform,
  saveAppWindows = () => {},
} = {}) {
  const opened: string[] = [];
  // An object, so that a test can move the time on by setting `now`.
  const clock = { now: 0 };
  const open = (where: string) => async (target: string) => opened.push(`${where} ${target}`);
  const openExternalUrl = open("external");
  const registry = createWindowRegistry();
  const popouts = createPopoutWindows({ getMainWindow: registry.mainWindow });
  const ownPages = createOwnPages({
    openExternalUrl,
    openWebAddress: open("web"),
    now: () => clock.now,
  });
  const nativeTheme = {
    themeSource: "system" as "system" | "light" | "dark",
    // Follows `themeSource` as it stands at each reading; "system" counts as light.
    get shouldUseDarkColors() {
      return this.themeSource === "dark";
    },
  };
  const appearance = createAppearance({
    platform,
    nativeTheme,
    displayName: () => "Acme",
    icon: undefined,
    bridgeScript: "bridge.cjs",
    liveAppWindows: registry.liveAppWindows,
    viewHostWindows: popouts.all,
  });
  const appWindows = createAppWindows({
    platform,
    newWindow: fakeWindow,
    workAreaAround: () => ({ x: 0, y: 0, width: 1920, height: 1080 }),
    registry,
    ownPages,
    popouts,
    appearance,
    saveAppWindows,
    displayName: () => "Acme",
    startUrl: START_URL,
    startsInFront: false,
  });
  const { paneWindowOptions } = appearance;
  appWindows.onAppWindow(
    createWindowOpenRule({
      // Stands in for the real check: an address with "/a/" in it counts as an artifact link.
      openArtifactLink: (url) => url.includes("/a/"),
      popouts,
      paneWindowOptions,
      openExternalUrl,
      openLocalPath: open("file"),
    }),
  );
  return {
    ...appWindows,
    registry,
    popouts,
    appearance,
    opened,
    clock,
    /** A new app window whose page has loaded. */
    async openWindow(route?: string) {
      // The cast holds because `newWindow` above is `fakeWindow`.
      const window = (await appWindows.createAppWindow({ route })) as FakeWindow;
      window.webContents.emit("did-finish-load");
      return window;
    },
  };
}
