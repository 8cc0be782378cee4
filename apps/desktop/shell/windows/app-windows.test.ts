/*
 * Opens app windows on a fake desktop and checks the calls and pushes that each window recorded.
 * Every test builds its own desktop and raises events such as a first paint, a crash or a close by
 * hand. Most of what follows runs through the registry, which knows the window used last and holds
 * links until a page can take them.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { createBringForward } from "./bring-forward.ts";
import { type FakeWindow, fakeDesktop, raise, START_URL } from "./testing/fake-windows.ts";

/**
 * Keeps one entry per push, so links sent together can be told from links sent apart.
 */
const linksOf = (window: FakeWindow) =>
  window.pushes.filter(([channel]) => channel === "ombrelay:links:open").map(([, links]) => links);

test("two askers in one turn share one window", async () => {
  const { createMainWindow, registry } = fakeDesktop();
  // The first call registers its window before its first wait, so the second call already finds it
  // through registry.mainWindow().
  const [first, second] = await Promise.all([createMainWindow(), createMainWindow()]);
  assert.equal(first, second);
  assert.equal(registry.liveAppWindows().length, 1);
});

test("another window opens beside its opener, at a new chat in the same project", async () => {
  const { openWindow, openNewChatWindow } = fakeDesktop();
  const first = await openWindow("#/workspace/ws_1/session/abc");
  const second = (await openNewChatWindow()) as FakeWindow;
  assert.equal(first.page.url, `${START_URL}#/workspace/ws_1/session/abc`);
  assert.equal(second.page.url, `${START_URL}#/workspace/ws_1/session?new=1&extra=1`);
  assert.deepEqual(second.getBounds(), { x: 128, y: 128, width: 1180, height: 820 });
  // One step from `first` leads to 128 again, where the second window lies, so boundsBeside goes a
  // step further: 128 + 28 = 156.
  const third = await openNewChatWindow(first);
  assert.equal(third.getBounds().x, 156, "not exactly over the second");

  third.maximize();
  // The window used last is now maximized, so boundsBeside gives no place and the options carry no
  // x.
  assert.equal((await openWindow()).options.x, undefined);
});

test("windows as large as the screen don't open exactly over one another either", async () => {
  const { createAppWindow, openNewChatWindow } = fakeDesktop();
  const windows = [await createAppWindow({ bounds: { x: 0, y: 0, width: 1920, height: 1080 } })];
  while (windows.length < 5) windows.push(await openNewChatWindow());
  assert.equal(new Set(windows.map((window) => window.getBounds().x)).size, 5);
});

test("a window is open although its page loads itself anew, as it does for a new language", async () => {
  const { createAppWindow, onAppWindow, registry } = fakeDesktop();
  let code = "ERR_ABORTED";
  // Listeners run before the page loads, so the replaced loadURL is the one that gets called. It
  // reads `code` at that moment, which lets the test change the error later.
  onAppWindow(({ webContents }) => {
    webContents.loadURL = () => Promise.reject(Object.assign(new Error(code), { code }));
  });
  assert.equal(await createAppWindow(), registry.mainWindow());
  code = "ERR_FILE_NOT_FOUND";
  await assert.rejects(createAppWindow(), { code });

  // Closed before it had loaded, which is no failure either.
  onAppWindow((window) => window.destroy());
  // The earlier listener is still attached, so a load would still fail with ERR_FILE_NOT_FOUND.
  // The error is dropped because the window is destroyed by then.
  await createAppWindow();
});

test("on Windows a window joins the taskbar at its first paint, and keeps its title", async () => {
  const { createAppWindow } = fakeDesktop({ platform: "win32" });
  const window = (await createAppWindow({ maximized: true })) as FakeWindow;
  assert.deepEqual([window.options.show, window.options.skipTaskbar], [false, true]);
  window.emit("ready-to-show");
  assert.ok(raise(window, "page-title-updated"));
  const title = ["setTitle", "Acme"];
  // The first title comes from showFirstPaint and the last from the page-title-updated handler.
  // Joining the taskbar and maximizing come before the show.
  assert.deepEqual(window.calls, [title, ["setSkipTaskbar", false], ["maximize"], ["show"], title]);
});

test("a window that a second start shows before its first paint joins the taskbar, too", async () => {
  const { createAppWindow } = fakeDesktop({ platform: "win32" });
  const window = (await createAppWindow({ maximized: true })) as FakeWindow;
  window.emit("show");
  // No title and no show here: those belong to showFirstPaint, which waits for ready-to-show.
  assert.deepEqual(window.calls, [["setSkipTaskbar", false], ["maximize"]]);
});

// On Linux applyNativeTheme sets the theme source and calls nothing on the window, hence the empty
// list.
for (const { platform, calls } of [
  { platform: "linux", calls: [] },
  {
    platform: "darwin",
    calls: [
      ["setVibrancy", "under-window"],
      ["setBackgroundColor", "#00000001"],
    ],
  },
  {
    platform: "win32",
    calls: [
      ["setTitleBarOverlay", { color: "rgba(28, 20, 24, 0)", symbolColor: "#978a90", height: 48 }],
    ],
  },
] as const) {
  test(`an open window follows a change to the dark theme on ${platform}`, async () => {
    const { openWindow, appearance } = fakeDesktop({ platform });
    const window = await openWindow();
    appearance.applyNativeTheme("dark");
    assert.deepEqual(window.calls, calls);
  });
}

test("a link waits for a loaded page, and reaches it once", async () => {
  const { openWindow, registry } = fakeDesktop();
  // With no window open the link has to wait, and the empty one is dropped.
  registry.queueDeepLinks(["a://early", ""]);
  const window = await openWindow();
  const page = window.webContents;

  // A main-frame navigation to the app's own page marks the page as unloaded, so the next link is
  // held until did-finish-load.
  raise(page, "did-start-navigation", { url: START_URL, isMainFrame: true });
  registry.queueDeepLinks(["a://during-reload"]);
  assert.deepEqual(linksOf(window), [["a://early"]]);
  page.emit("did-finish-load");
  // Focus marks the window as used once more, which must not deliver the same link again.
  window.emit("focus");

  // The guard refuses this address, so the document stays, the page still counts as loaded and the
  // link goes out at once.
  raise(page, "did-start-navigation", { url: "mailto:a@b", isMainFrame: true, initiator: {} });
  registry.queueDeepLinks(["a://after-refused-click"]);
  assert.deepEqual(linksOf(window).slice(1), [["a://during-reload"], ["a://after-refused-click"]]);
});

test("a link that starts the app opens in the last of the windows that come back", async () => {
  const { openWindow, registry } = fakeDesktop();
  registry.queueDeepLinks(["a://start"]);
  const windows: FakeWindow[] = [];
  // Without the hold, the first window to load would take the link.
  await registry.holdDeepLinks(async () => {
    for (const route of ["#/a", "#/b"]) windows.push(await openWindow(route));
  });
  assert.deepEqual(windows.map(linksOf), [[], [["a://start"]]]);
});

test("links kept for a crashed page go to the next window when its window closes", async () => {
  const { openWindow, registry } = fakeDesktop();
  const [other, crashed] = [await openWindow(), await openWindow()];
  crashed.webContents.emit("render-process-gone");
  // The crashed window was opened last, so the link is meant for it and waits there, although the
  // other window's page is loaded.
  registry.queueDeepLinks(["a://kept"]);
  assert.deepEqual([linksOf(other), linksOf(crashed)], [[], []]);
  crashed.close();
  assert.deepEqual(linksOf(other), [["a://kept"]]);
});

test("only the close of the last window saves the windows", async (t) => {
  const saveAppWindows = t.mock.fn();
  const { openWindow } = fakeDesktop({ saveAppWindows });
  const [first, second] = [await openWindow(), await openWindow()];
  first.close();
  assert.equal(saveAppWindows.mock.callCount(), 0);
  second.close();
  assert.equal(saveAppWindows.mock.callCount(), 1);

  // The system closes all of them: none is gone before the next one's event.
  const together = [await openWindow(), await openWindow()];
  // Only "close" is raised, never "closed", so both windows are still registered at the second
  // event. closesAsLast must therefore leave out a window that is already closing, and the two
  // events add a single save.
  for (const window of together) window.emit("close", { defaultPrevented: false });
  assert.equal(saveAppWindows.mock.callCount(), 2);
});

test("a notification opens in the window used last among those that show its chat", async () => {
  const desktop = fakeDesktop();
  const chat = "#/workspace/ws_1/session/a%20b";
  const older = await desktop.openWindow(chat);
  const newer = await desktop.openWindow(chat);
  const elsewhere = await desktop.openWindow("#/settings");
  const app = { focus() {} };
  const { openFromNotification } = createBringForward({ ...desktop, platform: "linux", app });

  // No window shows this chat, so the link goes to the window used last. This has to come first,
  // because the next call makes `newer` the one used last.
  await openFromNotification("a://unknown-chat", "other");
  // The id "a b" matches the encoded "a%20b" in the route. Both chat windows fit, and findLast
  // takes the later one.
  await openFromNotification("a://chat", "a b");
  assert.deepEqual([older, newer, elsewhere].map(linksOf), [
    [],
    [["a://chat"]],
    [["a://unknown-chat"]],
  ]);
  assert.deepEqual(newer.calls, [["show"], ["focus"]]);
});
