import assert from "node:assert/strict";
import { test } from "node:test";
import type { BrowserWindow, MenuItemConstructorOptions as Item } from "electron";
import { createApplicationMenu } from "./application-menu.ts";

/**
 * Installs the menu before returning, so each test starts with one template in built, and the
 * build counts below include it.
 */
function setUp(platform: NodeJS.Platform) {
  const built: Item[][] = [];
  const done: string[] = [];
  // Notes the name and its arguments as one string, such as "autoHide false", and returns
  // undefined.
  const note =
    (what: string) =>
    (...values: unknown[]) =>
      void done.push([what, ...values].join(" ").trim());
  const window = {
    isDestroyed: () => false,
    // Minimized, so that bringing the window forward has to restore it first.
    isMinimized: () => true,
    restore: note("restore"),
    show: note("show"),
    focus: note("focus"),
    setAutoHideMenuBar: note("autoHide"),
    setMenuBarVisibility: note("bar"),
    webContents: { send: note("send") },
  } as unknown as BrowserWindow;
  // Held in an object because pageInFront reads it at each call: a test puts another page in front
  // by assigning front.page.
  const front = { page: window.webContents as object };
  const menu = createApplicationMenu({
    platform,
    appName: "Plenvo",
    websiteUrl: "website",
    docsUrl: "docs",
    legalNoticesPath: "notices",
    setMenu: (template) => built.push(template),
    allWindows: () => [window],
    pageInFront: () => front.page,
    getWindow: async () => window,
    openNewWindow: note("new window"),
    openUrl: note("url"),
    // The note returns undefined, so this resolves to "", which the menu takes as an opened file.
    openFile: async (path) => note("file")(path) ?? "",
  });
  menu.install();

  const itemsOf = (head: Item) => head.submenu as Item[];
  /** One menu in a line; a disabled item stands in parentheses. */
  const line = (title: string) =>
    itemsOf(built.at(-1)!.find((head) => (head.label ?? head.role) === title)!)
      .map(({ label, role, enabled }) =>
        enabled === false ? `(${label})` : (label ?? role ?? "-"),
      )
      .join(" | ");
  // Looks one level deep and takes the first item with the label, so "Settings..." is the one in
  // the app's menu, not the one under Edit. Emptying done leaves each click with its own notes
  // only.
  async function click(label: string) {
    const items = built.at(-1)!.flatMap(itemsOf);
    await (items.find((item) => item.label === label)!.click as () => unknown)();
    return done.splice(0);
  }
  return { menu, built, done, line, click, front };
}

test("the macOS menu offers what the page says, without stray separators", () => {
  const { menu, line, front } = setUp("darwin");
  assert.equal(line("File"), "New Window | (New Chat) | (New Project...) | - | close");
  assert.match(line("View"), /^Hide Sidebar \| - \| \(Projects\)/);
  assert.match(line("Edit"), /Speech \| - \| Settings\.\.\.$/);

  menu.setMacMenuState(front.page, { ready: true, artifacts: true, sidebarOpen: false });
  // Names only two flags, and the others keep what the call before set: Projects stays enabled
  // below.
  menu.setMacMenuState(front.page, { docs: false, feedback: false });
  // Without the settings item, two separators meet in the app's menu and one ends the Edit menu.
  // The first pair must become one, and the last must go.
  menu.setSettingsShown(false);
  assert.match(line("View"), /^Show Sidebar \| - \| Artifacts \| Projects/);
  assert.match(line("Edit"), /Speech$/);
  assert.match(line("Plenvo"), /^about \| Check for Updates\.\.\. \| - \| services/);
  assert.equal(
    line("help"),
    "Brivane Website | - | Getting Started | Get Support | Keyboard Shortcuts | - | Legal Notices",
  );
});

test("on macOS the menu offers what the window in front can do, not what another one said last", () => {
  const { menu, line, front } = setUp("darwin");
  // Any object can stand for a page, because it only serves as a key.
  const [chat, settings] = [front.page, {}];
  menu.setMacMenuState(chat, { ready: true });
  menu.setMacMenuState(settings, { ready: false, sidebarOpen: false });
  assert.match(line("View"), /^Hide Sidebar .* Projects/);
  // Changing the page in front doesn't touch the menu by itself. The state that the settings page
  // reported earlier shows once followWindowInFront runs.
  front.page = settings;
  menu.followWindowInFront();
  assert.match(line("View"), /^Show Sidebar .* \(Projects\)/);
  front.page = chat;
  menu.followWindowInFront();
  assert.match(line("View"), /^Hide Sidebar .* Projects/);
});

test("Windows and Linux ignore the macOS state, and show the bar only when asked", () => {
  const { menu, line, built, done, front } = setUp("win32");
  assert.equal(menu.setMacMenuState(front.page, { docs: false }).docs, true);
  // Still the build from setUp, since the ignored state must not cause another.
  assert.equal(built.length, 1);
  assert.equal(line("File"), "New Window | Settings | - | close");
  menu.setSettingsShown(false);
  assert.equal(line("File"), "New Window | close");

  // Only true itself shows the bar, so "yes" hides it. Both calls turn auto-hide off.
  assert.deepEqual([menu.setVisible(true), menu.setVisible("yes")], [true, false]);
  assert.deepEqual(done, ["autoHide false", "bar true", "autoHide false", "bar false"]);
});

test("the page's words label own and system items; only a change rebuilds", () => {
  const { menu, line, built, front } = setUp("darwin");
  // The empty string and the number are dropped, so New Chat keeps its English label.
  const words = { about: "Über {appName}", file: "Ablage", close: "Zu", newChat: "", edit: 7 };
  menu.setText(words);
  menu.setText(words);
  menu.setSettingsShown(true);
  menu.setMacMenuState(front.page, { docs: true });
  assert.throws(() => menu.setText(null));
  // One build from setUp and one from the first setText. The repeated words, the unchanged flags
  // and the refused null add none.
  assert.equal(built.length, 2);
  assert.equal(line("Ablage"), "New Window | (New Chat) | (New Project...) | - | Zu");

  // In a plain replacement string, $& would insert the matched placeholder, so this name shows
  // that it is taken literally.
  menu.setAppName(" R$&D ");
  assert.match(line("R$&D"), /^Über R\$&D \|/);
  assert.equal(menu.setAppName("   "), "Plenvo");
});

// The page has reported nothing here, so New Chat is disabled, but the test calls its handler
// directly and still gets the push.
test("an item asks the page, and brings its window forward unless it only changes the view", async () => {
  const { click } = setUp("darwin");
  const forward = ["restore", "show", "focus"];
  for (const [label, ...done] of [
    ["Settings...", ...forward, "send ombrelay:menu:openSettings"],
    ["Check for Updates...", ...forward, "send ombrelay:menu:checkForUpdates"],
    ["New Chat", ...forward, "send ombrelay:menu:action new-chat"],
    ["Hide Sidebar", "send ombrelay:menu:toggleSidebar"],
    ["Zoom Out", "send ombrelay:menu:zoom out"],
    ["New Window", "new window"],
    ["Brivane Website", "url website"],
    ["Documentation", "url docs"],
    ["Legal Notices", "file notices"],
  ]) {
    assert.deepEqual(await click(label!), done);
  }
});
