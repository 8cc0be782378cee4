/*
 * Checks what becomes of a page's `window.open`, and how long a pane window lives. The table asks
 * the handler installed on a fake app window and compares its answer with what was opened outside
 * the app. The pane tests skip that request and raise "did-create-window" themselves, then follow
 * the window through navigation, closing and release.
 */
import assert from "node:assert/strict";
import { resolve } from "node:path";
import { test } from "node:test";
import { pathToFileURL } from "node:url";
import { fakeDesktop, fakeWindow, raise, START_URL } from "./testing/fake-windows.ts";

/**
 * The percent sign and the space are both escaped in a file address, so the path must be decoded
 * to match again.
 */
const report = resolve("/notes/100% report.txt");
const pane = { url: "about:blank", frameName: "brivane-popout-a1" };

for (const { url, frameName = "", action = "deny", opens } of [
  { ...pane, action: "allow" },
  { url: "about:blank", frameName: `brivane-popout-${"a".repeat(65)}`, opens: "external" },
  { url: "https://a.example/", frameName: pane.frameName, opens: "external" },
  { url: `${START_URL}#/settings` },
  { url: "http://127.0.0.1:3000/", action: "allow" },
  { url: "https://localhost/", opens: "external" },
  { url: "http://127.0.0.2/", opens: "external" },
  { url: "http://localhost@a.example/", opens: "external" },
  { url: "file://server/share/report.txt" },
  { url: `${pathToFileURL(report)}`.replace("%25", "%"), opens: "file" },
  { url: `file://localhost${pathToFileURL(report).pathname}`, opens: "file" },
] as { url: string; frameName?: string; action?: string; opens?: string }[]) {
  test(`window.open of ${url} ${frameName.slice(0, 20)}: ${action}`, async () => {
    const { openWindow, opened } = fakeDesktop();
    const { page } = await openWindow("#/session");
    assert.equal(page.onOpen({ url, frameName }).action, action);
    assert.deepEqual(opened, opens ? [`${opens} ${opens === "file" ? report : url}`] : []);
  });
}

/**
 * The second app window is there to show that only the opener's events touch the pane.
 */
async function openPane() {
  const desktop = fakeDesktop();
  const released: string[] = [];
  desktop.popouts.onRelease((name) => released.push(name));
  const [opener, other] = [await desktop.openWindow(), await desktop.openWindow()];
  const window = fakeWindow();
  opener.webContents.emit("did-create-window", window, pane);
  return { popouts: desktop.popouts, opener, other, window, released };
}

test("a pane window stays blank, opens no pane itself, and is released once", async () => {
  const { popouts, window, released } = await openPane();
  assert.equal(popouts.named(pane.frameName), window);
  assert.ok(raise(window.webContents, "will-navigate", { url: START_URL }));
  // The very request that an app window is allowed.
  assert.equal(window.page.onOpen(pane).action, "deny");
  window.close();
  // Closing raises several events on the window and its contents, yet the name may be listed only
  // once.
  assert.deepEqual(released, [pane.frameName]);
  assert.equal(popouts.named(pane.frameName), undefined);
});

test("a pane window ends with its opener's document, and no other", async () => {
  const { opener, other, window } = await openPane();
  other.webContents.emit("did-navigate");
  assert.ok(!window.isDestroyed());
  opener.webContents.emit("did-navigate");
  assert.ok(window.isDestroyed());
});
