/*
 * Checks which navigations an app window lets through and where the refused ones go. Each test
 * opens a fake window, raises the events that Electron would send, and compares what was
 * prevented, stopped or opened. The fake clock decides whether a repeated address counts as the
 * same click.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { setImmediate as nextTurn } from "node:timers/promises";
import { fakeDesktop, raise, START_URL } from "./testing/fake-windows.ts";

// A row expects refusal and nothing opened unless it says otherwise. `%69` decodes to "i", so that
// address names a loaded page, while another query makes another page. `%zz` can't be decoded and
// so matches no page.
for (const { url, refused = true, opens = [] } of [
  { url: `${START_URL}#/settings`, refused: false },
  { url: "file:///app/%69ndex.html", refused: false },
  { url: `${START_URL}?other` },
  { url: "file:///etc/passwd" },
  { url: "file:///app/%zz" },
  { url: "not an address" },
  { url: "MAILTO:a@b.example", opens: ["external MAILTO:a@b.example"] },
  { url: "https://a.example/", opens: ["web https://a.example/"] },
]) {
  test(`a page's navigation to ${url} is ${refused ? "refused" : "allowed"}`, async () => {
    const { openWindow, opened } = fakeDesktop();
    const { webContents } = await openWindow("#/session");
    assert.equal(raise(webContents, "will-navigate", { url }), refused);
    assert.deepEqual(opened, opens);
  });
}

test("a click reported twice opens one mail window; a later click opens another", async () => {
  const { openWindow, opened, clock } = fakeDesktop();
  const { webContents } = await openWindow();
  // The repeat at 999 is dropped and doesn't restart the wait. At 1000 the distance to the first
  // click is no longer below 1000, so a second window opens.
  const counts = [0, 999, 1000].map((now) => {
    clock.now = now;
    raise(webContents, "will-navigate", { url: "mailto:a@b.example" });
    return opened.length;
  });
  assert.deepEqual(counts, [1, 1, 2]);
});

test("a redirect out of the app's page is stopped and opens nothing; a frame's is left alone", async () => {
  const { openWindow, opened } = fakeDesktop();
  const { webContents } = await openWindow();
  const url = "https://a.example/";
  assert.ok(raise(webContents, "will-redirect", { url, isMainFrame: true }));
  assert.ok(!raise(webContents, "will-redirect", { url, isMainFrame: false }));
  assert.deepEqual(opened, []);
});

test("a navigation from outside the page is stopped, but not inside its own event", async () => {
  const { openWindow, opened } = fakeDesktop();
  const window = await openWindow();
  const start = (facts: object) =>
    raise(window.webContents, "did-start-navigation", { isMainFrame: true, ...facts });
  // An initiator means that a page started this navigation, which is left to the `will-navigate`
  // guard.
  start({ url: "https://clicked.example/", initiator: {} });
  start({ url: "https://outside.example/" });
  assert.deepEqual(window.calls, []);
  // The stop was scheduled with `setImmediate`; waiting for a later immediate lets it run first.
  await nextTurn();
  assert.deepEqual([window.calls, opened], [[["stop"]], ["web https://outside.example/"]]);
});
