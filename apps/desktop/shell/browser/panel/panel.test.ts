import assert from "node:assert/strict";
import { EventEmitter } from "node:events";
import { readFile, writeFile } from "node:fs/promises";
import { test } from "node:test";
import { setImmediate as nextTurn } from "node:timers/promises";
import { APP_IDENTITY } from "@ombrelay/foundation/build/build-identity";
import { holdSteadyClock } from "@ombrelay/foundation/testing/steady-clock";
import type { WebContentsView } from "electron";
import { fakeView } from "../../windows/testing/fake-views.ts";
import { raise } from "../../windows/testing/fake-windows.ts";
import { ARTIFACT_LINK_NOTICE } from "../artifact-link.ts";
import { fakePanel } from "./testing/fake-panel.ts";

const BOX = { x: 10.3, y: 0, width: 100.2, height: 80 };
const CLOSED = "ombrelay:browser:panel-closed";
const pushed = ({ pushes }: { pushes: unknown[][] }, channel: string) =>
  pushes.filter(([name]) => name === channel).map(([, payload]) => payload);

test("closing the active tab brings the next one of the chat on screen forward, never another chat's", async (t) => {
  const { ask, membersTab, windows } = await fakePanel(t);
  ask("screen", { chatId: "mine", panel: "browser" });
  const [a, b, c, d] = ["mine", "mine", "other", "mine"].map((chat) => membersTab(chat));
  ask("selectTab", b);
  const fronts = [];
  for (const id of [b, d, a]) {
    await ask("closeTab", id);
    fronts.push(ask("state").activeTabId);
  }
  assert.deepEqual(fronts, [d, a, null]);
  assert.equal(pushed(windows[0], CLOSED).length, 1);
  assert.deepEqual(await ask("closeAllTabs", "mine"), []);
  assert.deepEqual(ask("closeChatTabs", "other"), [c]);
});

test("the key that closes a tab closes the next one too, and never the window", async (t) => {
  const { ask, membersTab, views } = await fakePanel(t);
  const tabIds = [membersTab("mine"), membersTab("mine")];
  const focus = t.mock.method(views[1]!.webContents, "focus");
  ask("show", BOX, tabIds[0]);
  const event = { preventDefault: t.mock.fn() };
  for (const isAutoRepeat of [false, true]) {
    const key = { type: "keyDown", key: "ц", code: "KeyW", control: true, isAutoRepeat };
    views[0]!.webContents.emit("before-input-event", event, key);
  }
  await nextTurn();
  // The window's page shows the next tab.
  ask("show", BOX, tabIds[1]);
  assert.deepEqual(
    [event.preventDefault, focus].map(({ mock }) => mock.callCount()),
    [2, 1],
  );
  assert.partialDeepStrictEqual(ask("listTabs"), [{ id: tabIds[1] }]);
  ask("hide", tabIds[1]);
  ask("show", BOX, tabIds[1]);
  assert.equal(focus.mock.callCount(), 1);
});

test("in an app window's own page the key closes the tab in front there, or else is the menu's", async (t) => {
  const { panel, ask, askFrom, membersTab, windows } = await fakePanel(t);
  const askSecond = askFrom(windows[1]);
  const [one, two, three] = [membersTab(), membersTab(), membersTab()];
  ask("show", BOX, one);
  askSecond("show", BOX, two);
  askSecond("selectTab", two);
  for (const [at, window] of windows.entries()) {
    panel.listenToKeys(window.webContents, `app:${at + 1}`);
  }
  async function press(at: 0 | 1, isAutoRepeat = false) {
    const event = { preventDefault: t.mock.fn() };
    const key = { type: "keyDown", key: "w", control: true, isAutoRepeat };
    windows[at].webContents.emit("before-input-event", event, key);
    await nextTurn();
    const isTaken = event.preventDefault.mock.callCount() > 0;
    return [isTaken, ask("listTabs").map(({ id }) => id)];
  }
  ask("screen", { panel: "browser" });
  askSecond("screen", { panel: "browser" });
  assert.deepEqual(await press(0), [true, [two, three]]);
  assert.deepEqual(await press(0, true), [true, [two, three]]);
  // The first window goes on showing the browser, but its next tab is in the other one.
  assert.deepEqual(await press(0), [true, [two, three]]);
  // The window's page has yet to show the next one.
  assert.deepEqual(await press(1), [true, [three]]);
  assert.deepEqual(await press(1), [true, []]);
  membersTab();
  ask("screen", { panel: "other" });
  assert.equal((await press(0))[0], false);
});

test("the key that reloads loads the tab's page again, not the window's", async (t) => {
  const { membersTab, views } = await fakePanel(t);
  membersTab();
  const page = views[0]!.webContents;
  const reload = t.mock.method(page, "reload").mock;
  for (const held of [{ control: true }, { control: true, shift: true }, {}]) {
    const event = { preventDefault() {} };
    page.emit("before-input-event", event, { type: "keyDown", key: "r", ...held });
  }
  await nextTurn();
  assert.equal(reload.callCount(), 2);
});

test("F6 takes the keyboard into the tab in front and back, and is the page's where no tab shows", async (t) => {
  const { panel, ask, membersTab, windows, views } = await fakePanel(t);
  const tab = membersTab();
  const pages = [windows[0].webContents, views[0]!.webContents] as const;
  panel.listenToKeys(pages[0], "app:1");
  const focused = pages.map((page) => t.mock.method(page, "focus").mock);
  function press(from: 0 | 1) {
    const event = { preventDefault: t.mock.fn() };
    pages[from].emit("before-input-event", event, { type: "keyDown", key: "F6" });
    const counts = [event.preventDefault.mock, ...focused].map((mock) => mock.callCount());
    for (const mock of focused) mock.resetCalls();
    return counts;
  }
  ask("show", BOX, tab);
  ask("screen", { panel: "browser" });
  assert.deepEqual(press(0), [1, 0, 1]);
  assert.deepEqual(press(1), [1, 1, 0]);
  // For a dialog of the window's page.
  ask("hide", tab);
  assert.deepEqual(press(0), [0, 0, 0]);
});

test("a new order must name every tab once", async (t) => {
  const { ask, membersTab } = await fakePanel(t);
  const [a, b] = [membersTab(), membersTab()];
  assert.throws(() => ask("reorderTabs", [a]), /must include every open tab/);
  assert.throws(() => ask("reorderTabs", [a, a]), /must not contain duplicate/);
  assert.throws(() => ask("reorderTabs", [a, "gone"]), /an unknown tab/);
  assert.partialDeepStrictEqual(ask("reorderTabs", [b, a]), [{ id: b }, { id: a }]);
});

test("an agent's tab comes forward only for the chat on screen, and never over something else", async (t) => {
  const { ask, agentsTab, windows } = await fakePanel(t);
  for (const [chatId, panel, agent] of [
    ["one", "closed", "another"],
    ["two", undefined, "two"],
    ["three", "closed", "three"],
  ]) {
    ask("screen", { chatId, panel });
    await agentsTab(agent!);
  }
  const opened = pushed(windows[0], "ombrelay:browser:panel-opened");
  assert.deepEqual(opened, [{ chatId: "three", tabId: ask("state").activeTabId }]);
});

test("a tab that the agent shows comes forward in the window with its chat, wherever the member is", async (t) => {
  const { panel, ask, askFrom, agentsTab, windows } = await fakePanel(t);
  const { tabId, contents } = await agentsTab("chat");
  askFrom(windows[1])("screen", { chatId: "chat", panel: "other" });
  ask("screen", { chatId: "another", panel: "closed" });
  panel.showForAgent(contents);
  const opened = windows.map((window) => pushed(window, "ombrelay:browser:panel-opened"));
  assert.deepEqual(opened, [[], [{ chatId: "chat", tabId }]]);
  // The member's new tab belongs to the chat in their own window.
  askFrom(windows[1])("createTab");
  assert.equal(ask("listTabs").at(-1)!.chatId, "chat");
});

test("pages opened at once each get a tab, and a later one takes the latest", async (t) => {
  const { panel, folder } = await fakePanel(t);
  const open = async (name: string) => {
    const chat = { id: "chat", agent: "chat", directory: folder };
    return (await panel.openForAgent(`https://${name}.example/`, chat)).tab_id;
  };
  const [first, second, third] = await Promise.all(["tea", "milk", "honey"].map(open));
  assert.equal(new Set([first, second, third]).size, 3);
  assert.equal(await open("lemon"), third);
});

test("a tab moves to the window that showed it last, which alone may hide it", async (t) => {
  const { panel, ask, askFrom, agentsTab, windows, parking } = await fakePanel(t);
  const { tabId, view } = await agentsTab("chat");
  const places = () => [...windows, parking].map(({ children }) => children.length);
  ask("show", BOX, tabId);
  askFrom(windows[1])("show", BOX, tabId);
  ask("hide", tabId);
  ask("bounds", { ...BOX, x: 500 }, tabId);
  assert.deepEqual(places(), [0, 1, 0]);
  assert.deepEqual(view.bounds, { x: 13, y: 0, width: 125, height: 100 });
  assert.deepEqual(pushed(windows[0], "ombrelay:browser:shown-elsewhere"), [tabId]);

  panel.hideWindow("app:2");
  assert.deepEqual(places(), [0, 0, 1]);
  assert.deepEqual(view.bounds, { x: 0, y: 0, width: 1280, height: 800 });
});

test("the one panel box shows whichever tab is active, until its window closes or loads a new page", async (t) => {
  const { panel, ask, membersTab, views, windows } = await fakePanel(t);
  const [first, second] = [membersTab(), membersTab()];
  ask("show", BOX);
  assert.deepEqual(windows[0].children, [views[1]]);
  ask("selectTab", first);
  panel.hideWindow("app:2");
  assert.deepEqual(windows[0].children, [views[0]]);
  panel.hideWindow("app:1");
  ask("selectTab", second);
  assert.deepEqual(windows[0].children, []);
});

test("saved tabs come back without a page, and what is no tab is skipped", async (t) => {
  const { panel, ask, views, savedTabsFile } = await fakePanel(t);
  const url = "https://tea.example/";
  const tabs = [
    { id: "of-chat", url, label: "Tea", chatId: "chat" },
    { id: "plain", url, label: "" },
    { id: "plain", url: "https://twice.example/" },
    { id: "local", url: "file:///etc/passwd" },
    { id: 7, url },
  ];
  await writeFile(savedTabsFile, JSON.stringify({ tabs, activeTabId: "gone" }));
  panel.restoreTabs();
  const { activeTabId, tabs: listed } = ask("state");
  assert.deepEqual(
    listed.map(({ id, label }) => [id, label]),
    [
      ["of-chat", "Tea"],
      ["plain", url],
    ],
  );
  assert.deepEqual([activeTabId, views.length], ["plain", 0]);
  ask("show", BOX, "plain");
  assert.deepEqual(
    views.map(({ page }) => page.url),
    [url],
  );
});

test("a page that comes back and never finishes loading is listed as what it has become", async (t) => {
  const view = fakeView();
  const loadURL = (url: string) => {
    view.page.url = url;
    return new Promise<void>(() => {});
  };
  Object.assign(view.webContents, { loadURL, getTitle: () => "Milk" });
  const createView = () => view as unknown as WebContentsView;
  const { panel, ask, savedTabsFile } = await fakePanel(t, { createView });
  const saved = { id: "tab", url: "https://tea.example/", label: "Tea" };
  await writeFile(savedTabsFile, JSON.stringify({ tabs: [saved] }));
  panel.restoreTabs();
  ask("show", BOX, "tab");
  assert.partialDeepStrictEqual(ask("listTabs"), [saved]);
  view.page.url = "https://tea.example/milk";
  view.webContents.emit("did-navigate-in-page");
  assert.partialDeepStrictEqual(ask("listTabs"), [{ url: view.page.url, label: "Milk" }]);
});

test("without a window the agents' tabs and the saved ones stay, until the member leaves", async (t) => {
  const { panel, ask, membersTab, agentsTab, parking, savedTabsFile } = await fakePanel(t);
  panel.restoreTabs();
  const id = membersTab(undefined, "https://ann:secret@tea.example/");
  const { tabId } = await agentsTab("chat");
  panel.destroy({ keepAgentTabs: true });
  await nextTurn();
  assert.deepEqual([ask("listTabs").map((tab) => tab.id), parking.isDestroyed()], [[tabId], false]);
  // Without the password in its address.
  const tab = { id, url: "https://tea.example/", label: "https://tea.example/", chatId: null };
  assert.equal(
    await readFile(savedTabsFile, "utf8"),
    JSON.stringify({ tabs: [tab], activeTabId: id }),
  );

  await panel.endSession();
  panel.restoreTabs();
  assert.deepEqual(ask("listTabs"), []);
});

test("each click lets one mail or app link out; Escape lets none, and no click lets a file: pop-up out", async (t) => {
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const moveClock = holdSteadyClock(t);
  const { panel, agentsTab, opened, views } = await fakePanel(t);
  const { contents, view } = await agentsTab("chat");
  const appLink = `${APP_IDENTITY.scheme}://open`;
  const tries = [
    () => raise(contents, "will-navigate", { url: "MAILTO:ann@example.com" }),
    () =>
      raise(contents, "did-start-navigation", { url: appLink, isMainFrame: true, initiator: {} }),
    () => view.page.onOpen({ url: "file:///etc/passwd" }).action === "deny" || assert.fail(),
  ];
  for (const attempt of tries) {
    contents.emit("before-input-event", {}, { type: "keyDown", key: "Escape" });
    attempt();
    contents.emit("before-mouse-event", {}, { type: "mouseDown" });
    attempt();
    attempt();
  }
  panel.inputForAgent(contents);
  moveClock(1001);
  tries[0]!();
  assert.deepEqual([opened, views.length], [["MAILTO:ann@example.com", appLink], 1]);
  assert.equal(panel.takeNotices({ id: "chat", agent: "chat" }).length, 1);
  assert.deepEqual(panel.takeNotices({ id: "chat", agent: "chat" }), []);
});

test("tabs in which the member has typed end when no page minds, or else the member agrees to it at once", async (t) => {
  const answers = [1, 0];
  const answer = t.mock.fn(() => nextTurn(answers.shift()!));
  const { ask, membersTab, views, mayQuit } = await fakePanel(t, { answer });
  // The first page holds no text that it minds, the second has some in a frame, and the last one doesn't say.
  const tabIds = [[false, undefined], [false, true], [undefined]].map((said) => {
    const tabId = membersTab();
    const framesInSubtree = said.map((one) => ({ executeJavaScript: async () => one }));
    Object.assign(views.at(-1)!.webContents, { mainFrame: { framesInSubtree } });
    return tabId;
  });
  assert.equal(mayQuit(), true, "nothing was typed");
  for (const { webContents } of views) {
    webContents.emit("before-input-event", {}, { type: "keyDown", key: "a" });
  }
  assert.equal(await ask("closeTab", tabIds[0]), tabIds[0]);
  assert.equal(answer.mock.callCount(), 0);
  assert.deepEqual(await ask("closeAllTabs"), []);
  assert.equal(answer.mock.callCount(), 1);
  assert.equal(await mayQuit(), true);
  assert.equal(mayQuit(), true, "the member has agreed");
  assert.equal(answer.mock.callCount(), 2);
});

test("a tab whose page hangs closes when the member agrees", async (t) => {
  const { ask, membersTab, views } = await fakePanel(t);
  const tabId = membersTab();
  const { webContents: page } = views[0]!;
  const hangs = { executeJavaScript: () => new Promise(() => {}) };
  Object.assign(page, { mainFrame: { framesInSubtree: [hangs] } });
  page.emit("before-input-event", {}, { type: "keyDown", key: "a" });
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const closed = ask("closeTab", tabId);
  t.mock.timers.tick(1000);
  assert.equal(await closed, tabId);
});

test("a page with unsaved text is left when the member agrees, whichever way they meant to leave", async (t) => {
  const answers = [1, 0, 0, 0, 0];
  const answer = t.mock.fn(async () => answers.shift()!);
  const { ask, membersTab, agentsTab, views } = await fakePanel(t, { answer });
  const tabId = membersTab();
  const { webContents: page } = views[0]!;
  const load = t.mock.method(page, "loadURL").mock;
  const reload = t.mock.method(page, "reload").mock;
  /** Whether the page is left; each load asks it, as the runtime does. */
  const isLeft = () => raise(page, "will-prevent-unload");

  for (const step of ["stay", "leave"]) {
    ask("navigate", "https://milk.example/", tabId);
    assert.equal(isLeft(), false);
    await nextTurn();
    assert.equal(load.callCount(), step === "stay" ? 1 : 3);
    if (step === "leave") break;
    // The page goes on to leave by itself.
    assert.equal(isLeft(), false);
    assert.equal(answer.mock.callCount(), 1);
  }
  assert.equal(isLeft(), true);
  page.emit("did-navigate", {}, "https://milk.example/");

  // A click ends the step before it, and so does Space on a button. The member does it again, unless
  // they go on typing.
  const click = () => page.emit("before-mouse-event", {}, { type: "mouseDown" });
  const press = (key: string) => page.emit("before-input-event", {}, { type: "keyDown", key });
  ask("reload", tabId);
  for (const leave of [click, () => press(" ")]) {
    leave();
    assert.equal(isLeft(), false);
    await nextTurn();
    leave();
    assert.equal(isLeft(), true);
  }
  assert.equal(reload.callCount(), 1);
  click();
  assert.equal(isLeft(), false);
  await nextTurn();
  press("a");
  assert.equal(isLeft(), false);

  const { contents } = await agentsTab("chat");
  assert.equal(raise(contents, "will-prevent-unload"), true);
});

test("after a pop-up has closed itself, or was a file, the member is back on the page that opened it", async (t) => {
  const { panel, ask, membersTab, views, partition } = await fakePanel(t);
  const [, opener] = [membersTab(), membersTab(), membersTab()];
  const front = () => ask("state").activeTabId;
  function openPopup(url: string) {
    ask("selectTab", opener);
    views[1]!.webContents.emit("before-mouse-event", {}, { type: "mouseDown" });
    const { action, createWindow } = views[1]!.page.onOpen({ url });
    assert.equal(action, "allow");
    (createWindow as (options: object) => void)({ webContents: {} });
    assert.notEqual(front(), opener);
    return views.at(-1)!.webContents;
  }

  const signIn = openPopup("https://sign-in.example/");
  signIn.emit("did-navigate", {}, "https://sign-in.example/");
  const download = new EventEmitter();
  // A download that its page begins leaves the page open.
  partition.emit("will-download", {}, download, signIn);
  assert.notEqual(front(), opener);
  signIn.close();
  await nextTurn();
  assert.equal(front(), opener);

  const file = openPopup("blob:https://shop.example/7d1e");
  partition.emit("will-download", {}, download, file);
  assert.deepEqual([front(), ask("listTabs").length], [opener, 4]);
  download.emit("done");
  await nextTurn();
  assert.equal(ask("listTabs").length, 3);

  // The member goes on in the empty tab while the download lasts.
  const slow = openPopup("https://shop.example/film.mp4");
  partition.emit("will-download", {}, download, slow);
  slow.emit("did-navigate", {}, "https://shop.example/order");
  download.emit("done");
  await nextTurn();
  assert.equal(ask("listTabs").length, 4);
  slow.close();
  await nextTurn();

  // A link in a chat, which has no page to lead back to.
  await panel.openForAgent("https://shop.example/list.csv");
  partition.emit("will-download", {}, download, views.at(-1)!.webContents);
  download.emit("done");
  await nextTurn();
  assert.equal(ask("listTabs").length, 3);
});

test("a member who reads on in their own tab is back there once the agent's pop-up was a file, and never in that file's empty tab", async (t) => {
  const { panel, ask, agentsTab, membersTab, views, partition } = await fakePanel(t);
  const { view, tabId } = await agentsTab("chat");
  const own = membersTab();
  const front = () => ask("state").activeTabId;
  ask("screen", { chatId: "chat", panel: "browser" });
  function clickOpens(url: string, { webContents, page } = view) {
    panel.inputForAgent(webContents);
    (page.onOpen({ url }).createWindow as (options: object) => void)({ webContents: {} });
    return views.at(-1)!;
  }
  function clickOnFile(from = view) {
    const item = Object.assign(new EventEmitter(), {
      getFilename: () => "prices.csv",
      getTotalBytes: () => 1,
      setSavePath() {},
    });
    const { webContents } = clickOpens("https://tea.example/prices.csv", from);
    partition.emit("will-download", {}, item, webContents);
  }
  ask("show", BOX, own);
  clickOnFile();
  assert.equal(front(), own);

  ask("hide");
  ask("selectTab", tabId);
  const portal = clickOpens("https://tea.example/portal");
  portal.webContents.emit("did-navigate", {}, "https://tea.example/portal");
  ask("show", BOX);
  clickOnFile(portal);
  portal.webContents.close();
  await nextTurn();
  assert.equal(front(), tabId);
});

test("a page may open a window once the member has said yes to its question, but not for an alert that nobody clicked for", async (t) => {
  const moveClock = holdSteadyClock(t);
  const { panel, agentsTab, membersTab, views } = await fakePanel(t);
  membersTab();
  const { webContents, page } = views[0]!;
  const openWindow = () => page.onOpen({ url: "https://shop.example/invoice" }).action;
  assert.equal(openWindow(), "deny");
  const events: EventEmitter = webContents;
  const reply = t.mock.fn();
  events.emit("-run-dialog", { dialogType: "alert", messageText: "Welcome" }, reply);
  assert.equal(openWindow(), "deny");
  events.emit("-run-dialog", { dialogType: "confirm", messageText: "Print it?" }, reply);
  assert.deepEqual(reply.mock.calls[1]?.arguments, [true, ""]);
  assert.equal(openWindow(), "allow");

  // "The invoice opens in a new window."
  const { contents, view } = await agentsTab("chat");
  panel.inputForAgent(contents);
  contents.emit("-run-dialog", { dialogType: "alert", messageText: "It opens" }, reply);
  moveClock(5000);
  panel.dialogOf(contents)!.askMember();
  assert.equal(view.page.onOpen({ url: "https://shop.example/invoice" }).action, "allow");
});

test("an agent whose pop-ups were files works on in the page that opened them, and leaves no empty tabs", async (t) => {
  const { panel, ask, agentsTab, views, partition } = await fakePanel(t);
  const [form, { tabId, contents, view }] = await Promise.all([
    agentsTab("chat"),
    agentsTab("chat"),
  ]);
  const chat = { id: "chat", agent: "chat", directory: "" };
  // More than a chat keeps tabs.
  for (let month = 1; month <= 7; month += 1) {
    panel.inputForAgent(contents);
    const { createWindow } = view.page.onOpen({ url: `https://tea.example/${month}.csv` });
    (createWindow as (options: object) => void)({ webContents: {} });
    assert.notEqual(panel.currentTabOf(chat), contents);
    const item = Object.assign(new EventEmitter(), {
      getFilename: () => "may.csv",
      getTotalBytes: () => 1,
      getReceivedBytes: () => 1,
      setSavePath() {},
    });
    partition.emit("will-download", {}, item, views.at(-1)!.webContents);
    assert.equal(panel.currentTabOf(chat), contents);
    item.emit("done", {}, "completed");
    await nextTurn();
  }
  assert.match(String(panel.takeNotices(chat)), new RegExp(`current tab is ${tabId} again`));

  // A sign-in that the member has done by themselves.
  panel.inputForAgent(contents);
  const { createWindow } = view.page.onOpen({ url: "https://sign-in.example/" });
  (createWindow as (options: object) => void)({ webContents: {} });
  views.at(-1)!.webContents.close();
  await nextTurn();
  const closed = new RegExp(`pop-up in .* has closed\\. This chat's current tab is ${tabId} again`);
  assert.match(String(panel.takeNotices(chat)), closed);

  // One that closes while the agent is at work in another tab.
  panel.inputForAgent(contents);
  (createWindow as (options: object) => void)({ webContents: {} });
  const formPage = views[0]!.webContents;
  panel.useForAgent(formPage, chat);
  views.at(-1)!.webContents.close();
  await nextTurn();
  assert.equal(panel.currentTabOf(chat), formPage);

  panel.turnEnded("chat");
  assert.deepEqual(
    ask("listTabs").map(({ id }) => id),
    [form.tabId, tabId],
  );
});

test("an app link takes the tab that followed it off the screen, and no other", async (t) => {
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const { panel, ask, membersTab, agentsTab, views, windows } = await fakePanel(t);
  membersTab();
  ask("show", BOX);
  const { contents } = await agentsTab("chat");
  const url = `${APP_IDENTITY.scheme}://open`;
  for (const [page, shown] of [
    [contents, views.slice(0, 1)],
    [views[0]!.webContents, []],
  ] as const) {
    panel.inputForAgent(page);
    raise(page, "did-start-navigation", { url, isMainFrame: true, initiator: {} });
    t.mock.timers.tick(200);
    assert.deepEqual(windows[0].children, shown);
  }
});

test("an artifact's link is never loaded: not directly, and not through a redirect", async (t) => {
  const { panel, ask, agentsTab, folder, views } = await fakePanel(t);
  const url = "https://console.example/a/report";
  const answer = await panel.openForAgent(url, { id: "chat", agent: "chat", directory: folder });
  assert.deepEqual([answer, views], [{ message: ARTIFACT_LINK_NOTICE }, []]);

  const { contents } = await agentsTab("chat");
  assert.ok(raise(contents, "will-redirect", { url, isMainFrame: true }));
  await nextTurn();
  assert.ok(panel.showsArtifactNotice(contents));
  assert.equal(ask("listTabs")[0]!.url, "");
});

test("a menu takes a choice only from the overlay's page, and a second menu ends the first", async (t) => {
  const { ask, views, ipcMain, windows } = await fakePanel(t);
  const first = ask("messageContextMenu", { x: 1, y: 1 }, {});
  const second = ask("messageContextMenu", { x: 1, y: 1 }, { canQuote: true });
  assert.equal(await first, null);
  const overlay = { sender: views[0]!.webContents };
  ipcMain.emit("ombrelay:menu-overlay:ready", overlay);
  await nextTurn();
  const [menu, ...others] = pushed(views[0]!, "ombrelay:menu-overlay:show") as { id: string }[];
  assert.deepEqual(others, []);

  const choose = (event: object, requestId: string, itemId: string) =>
    ipcMain.emit("ombrelay:menu-overlay:choose", event, { requestId, itemId });
  choose({ sender: windows[0].webContents }, menu!.id, "forged");
  choose(overlay, "an older menu", "stale");
  ipcMain.emit("ombrelay:menu-overlay:dismiss", overlay);
  choose(overlay, menu!.id, "quote-in-reply");
  assert.deepEqual([await second, windows[0].children], ["quote-in-reply", []]);
});

test("a menu appears even when its page is ready only after the wait", async (t) => {
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const { ask, views, ipcMain } = await fakePanel(t);
  void ask("messageContextMenu", { x: 1, y: 1 }, {});
  t.mock.timers.tick(2000);
  await nextTurn();
  // The page hears nothing that was sent before it is ready.
  views[0]!.pushes.length = 0;
  ipcMain.emit("ombrelay:menu-overlay:ready", { sender: views[0]!.webContents });
  await nextTurn();
  assert.equal(pushed(views[0]!, "ombrelay:menu-overlay:show").length, 1);
});

test("a crash of the menus' page ends the open menu, and the next menu loads the page again", async (t) => {
  const { ask, views, ipcMain } = await fakePanel(t);
  const menu = ask("messageContextMenu", { x: 1, y: 1 }, {});
  const { webContents, page } = views[0]!;
  ipcMain.emit("ombrelay:menu-overlay:ready", { sender: webContents });
  page.url = "";
  webContents.emit("render-process-gone");
  assert.equal(await menu, null);
  void ask("messageContextMenu", { x: 1, y: 1 }, {});
  assert.equal(page.url, "file:///overlay.html");
});
