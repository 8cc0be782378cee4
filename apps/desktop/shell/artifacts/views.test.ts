/*
 * Runs the views against recording fakes and checks what leaves them: console entries, crashes and
 * kills in `log`, messages to the windows in `pushes`, and the views themselves in `made`. Most
 * tests open an artifact through `opened`, which empties the log, so the steps they compare begin
 * after that first entry. Code numbers go on counting, which is why a second entry reads "redeem
 * code=2". Time stands still unless a test moves `clock`, or the mocked timers for the grace
 * period after a close.
 */
import assert from "node:assert/strict";
import { EventEmitter } from "node:events";
import { test } from "node:test";
import { setImmediate as nextTurn } from "node:timers/promises";
import type { WebContents } from "electron";
import type { RequestEvent } from "../bridge/handlers.ts";
import { raise } from "../windows/testing/fake-windows.ts";
import { createArtifactViewChannels } from "./channels.ts";
import { CONSOLE, fakeArtifactViews } from "./testing/fake-views.ts";

/**
 * The fractions are deliberate input for the rounding that is checked further down.
 */
const BOX = { x: 10.5, y: 0, width: 100.25, height: 50 };
const MINUTE = 60_000;

// An entry lasts 45 minutes: the one made at 0 still serves at 44 and is replaced at 45. The
// refresh makes the third although the second is brand new.
test("opens share one entry, which is reused until it is old or a refresh is asked for", async () => {
  const { views, clock, log, made } = fakeArtifactViews();
  const answers = await Promise.all([
    views.open({ id: "a", name: " Q3 " }),
    views.open({ id: "a" }),
  ]);
  assert.deepEqual(answers, [{ ok: true }, { ok: true }]);
  // The name is trimmed for the address, and the second open, which has none, doesn't load the
  // page without it.
  assert.equal(made[0]!.page.url, `${CONSOLE}/a/a/Q3?embed=app`);
  clock.now = 44 * MINUTE;
  await views.open({ id: "a" });
  assert.equal(log.length, 1);
  clock.now = 45 * MINUTE;
  await views.open({ id: "a" });
  await views.open({ id: "a", refresh: true });
  // Three entries, yet one view: a new entry reuses the view that exists.
  assert.deepEqual([log.length, made.length], [3, 1]);
  // Now 90 minutes with sleep counted, 45 after the latest entry, although `now` hasn't moved.
  clock.sleptMs = 45 * MINUTE;
  await views.open({ id: "a" });
  assert.equal(log.length, 4, "the session ended while the computer slept");
  assert.deepEqual(await views.open({ id: "../a" }), { ok: false, code: "invalid_artifact" });
});

const RETRIED = ["redeem code=1", "wait 800", "redeem code=2"];
// A status of 500 or more and a failed connection count as outages and get one more try, with a
// fresh code. "offline" becomes 503. A message that mentions a redirect becomes 302, which is a
// refusal like the 400, so neither is followed by a wait.
for (const [name, answers, code, steps] of [
  ["one outage", [503], undefined, RETRIED],
  ["two outages", [new Error("offline"), 503], "vantor_unavailable", RETRIED],
  ["a dead code", [400], "console_entry_refused", ["redeem code=1"]],
  ["a redirect", [new Error("Redirect was cancelled")], "console_entry_refused", ["redeem code=1"]],
] as const) {
  test(`entering the console after ${name}`, async () => {
    const { views, redeems, log } = fakeArtifactViews();
    redeems.push(...answers);
    assert.deepEqual(await views.open({ id: "a" }), code ? { ok: false, code } : { ok: true });
    assert.deepEqual(log, steps);
  });
}

for (const ending of ["close", "stop", "endSession"] as const) {
  test(`${ending} gives up an open that is entering the console`, async () => {
    const { views, redeems, made, log } = fakeArtifactViews();
    // Held open by the test, so that the ending arrives in the middle of the redeem.
    const redeem = Promise.withResolvers<number>();
    redeems.push(redeem.promise);
    const answer = views.open({ id: "a" });
    // Gives the open time to mint its code and send the redeem.
    await nextTurn();
    await views[ending]("a");
    // Answered while the redeem is still pending, so giving up doesn't wait for the console.
    assert.deepEqual(await answer, { ok: false, code: "open_failed" });
    // Drops the redeem and the sign-out's own clearing; what is logged from here on comes from the
    // late response.
    log.length = 0;
    redeem.resolve(200);
    await nextTurn();
    // The redeem succeeded after all, but no view may come of it.
    assert.deepEqual(made, []);
    // The late cookie of a member who has signed out is cleared again.
    assert.deepEqual(log, ending === "endSession" ? ["clear"] : []);
  });
}

test("a refused page file marks the view as expired once, and the next open enters anew", async () => {
  const { views, opened, clock, refuse, pushes, log } = fakeArtifactViews();
  await opened("a");
  // A refusal within the first minute after an entry is ignored, here by one millisecond.
  clock.now = MINUTE - 1;
  refuse("/a/a/content");
  clock.now = MINUTE;
  // Late enough, but "contents" is not below "content/", so it isn't one of the artifact's files.
  refuse("/a/a/contents");
  assert.deepEqual(pushes, []);
  refuse("/a/a/content/x.png");
  // The view is already marked, so a second refusal sends nothing.
  refuse("/a/a/content");
  assert.deepEqual(pushes, [{ id: "a", state: "expired" }]);
  await views.open({ id: "a" });
  // The first entry is a minute old and would do by its age; the mark alone forces a new one.
  assert.deepEqual(log, ["redeem code=2"]);
});

test("a view whose reload failed is loaded again by the next open", async (t) => {
  const { views, opened, log } = fakeArtifactViews();
  const { webContents: page } = await opened("a");
  // Replaced after the first open, so it is the reload that fails and not the first load.
  const load = t.mock.method(page, "loadURL", () => Promise.reject(new Error("offline")));
  const refreshed = await views.open({ id: "a", refresh: true });
  assert.deepEqual(refreshed, { ok: false, code: "load_failed" });
  load.mock.restore();
  assert.deepEqual(await views.open({ id: "a" }), { ok: true });
  // The failed refresh had entered with code 2. The next open doesn't settle for that young entry,
  // since the page behind it never loaded.
  assert.deepEqual(log, ["redeem code=2", "redeem code=3"]);
});

test("after a change of organisation a page that the console refused is loaded anew, and no other", async () => {
  const { views, opened, pushes } = fakeArtifactViews();
  for (const [id, status] of [
    ["a", 404],
    ["b", 200],
  ] as const) {
    const { webContents: page } = await opened(id);
    // A status of 400 or more marks the page as refused, so "a" is marked and "b" is not.
    page.emit("did-navigate", {}, `${CONSOLE}/a/${id}`, status);
  }
  views.retryRefused();
  assert.deepEqual(pushes, [{ id: "a", state: "expired" }]);
});

// All four are prevented, but for different reasons: the inner frame may not leave the console, a
// redirect is stopped without being passed on, and the sign-in is denied although it lies on the
// console's own origin.
test("only a top frame's own navigation opens the member's browser", async () => {
  const { opened, log } = fakeArtifactViews();
  const { webContents: page } = await opened("a");
  for (const [event, url, isMainFrame] of [
    ["will-frame-navigate", "https://top.test/", true],
    ["will-frame-navigate", "https://inner.test/", false],
    ["will-redirect", "https://redirect.test/", true],
    ["will-redirect", `${CONSOLE}/auth/login`, true],
  ] as const) {
    assert.equal(raise(page, event, { url, isMainFrame }), true);
  }
  assert.deepEqual(log, ["external https://top.test/"]);
});

test("a click lets one pop-up out; the next is held, and can't be swapped for another", async () => {
  const { views, opened, log, pushes } = fakeArtifactViews();
  const { webContents, page } = await opened("a");
  // One click pays for one pop-up, which "one.test" uses up.
  webContents.emit("before-mouse-event", {}, { type: "mouseDown" });
  for (const url of [
    "https://one.test/",
    "file:///x",
    "https://two.test/",
    "https://three.test/",
  ]) {
    assert.deepEqual(page.onOpen({ url }), { action: "deny" });
  }
  assert.deepEqual(pushes, [{ id: "a", state: "popup-refused", host: "two.test" }]);
  // An open reports the held pop-up again, for a tab that missed the message.
  assert.deepEqual(await views.open({ id: "a" }), { ok: true, popupRefused: { host: "two.test" } });
  // Opening it uses up the offer.
  assert.deepEqual([views.openRefusedPopup("a"), views.openRefusedPopup("a")], [true, false]);
  assert.deepEqual(log, ["external https://one.test/", "external https://two.test/"]);
});

test("a stopped view's process ends at once, a closed one's after its grace", async (t) => {
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const { views, opened, log } = fakeArtifactViews();
  // "c" stays open throughout. Its process is listed like the others, and must not turn up in the
  // log.
  for (const id of ["a", "b", "c"]) await opened(id);
  assert.deepEqual([views.stop("a"), views.stop("a")], [true, false]);
  views.close("b");
  await nextTurn();
  // "b" has left no trace yet: its page is closed, but its process still has its grace.
  assert.deepEqual(log, ["crash 1", "kill 1"]);
  t.mock.timers.tick(2000);
  // No "crash 2", because the page is already destroyed by then; just the process that outlived it
  // is killed.
  assert.deepEqual(log.slice(2), ["kill 2"]);
});

test("a view lies in one window, which alone moves or closes it, or ends it by loading anew", async () => {
  const { views, opened, windows } = fakeArtifactViews();
  const [a, b] = [await opened("a"), await opened("b")];
  const channels = createArtifactViewChannels({
    views,
    // The sender here is the window's name itself, or null for a page that is not an app window's.
    senderWindowName: ({ sender }) => sender as unknown as string | null,
  });
  const from = (sender: string | null) => ({ sender }) as unknown as RequestEvent;
  const show = channels["ombrelay:published-artifact:show"];
  // Three refusals: no app window as sender, a box without width, and a window name that doesn't
  // exist.
  assert.equal(show(from(null), "a", BOX), false);
  assert.equal(show(from("app:1"), "a", { ...BOX, width: 0 }), false);
  assert.equal(show(from("app:1"), "a", BOX, false, "no window"), false);

  // Showing "a" without `keepOthers` takes "b" out of the same window.
  for (const id of ["b", "a"]) show(from("app:1"), id, BOX);
  assert.deepEqual(windows[0].children, [a]);
  // Moves "a" to the other window. From here on "app:1" has no say over it, so its hide, bounds
  // and close that follow must change nothing.
  show(from("app:2"), "a", BOX);
  show(from("app:1"), "b", BOX);
  channels["ombrelay:published-artifact:hide"](from("app:1"), "a");
  channels["ombrelay:published-artifact:bounds"](from("app:1"), { ...BOX, x: 500 }, "a");
  channels["ombrelay:published-artifact:close"](from("app:1"), "a");
  assert.deepEqual([windows[0].children, windows[1].children], [[b], [a]]);
  // The zoom of 1.25 turns the height of 50 into 62.5, which is rounded to 63. The x of 500 never
  // arrived.
  assert.deepEqual(a.bounds, { x: 13, y: 0, width: 125, height: 63 });

  const firstPage = new EventEmitter();
  views.followAppPage(firstPage as WebContents, "app:1");
  // The window's page has loaded anew and its tabs are gone, so "b" comes out, while "a" in the
  // other window stays.
  firstPage.emit("did-navigate");
  assert.deepEqual([windows[0].children, windows[1].children], [[], [a]]);
  // The window that shows the view may close it.
  channels["ombrelay:published-artifact:close"](from("app:2"), "a");
  assert.deepEqual(windows[1].children, []);
});

test("a page that is published again is loaded again, wherever its tab is", async () => {
  const { views, opened, pushes, log } = fakeArtifactViews();
  await opened("a");
  // No view is open for "b", so nothing is sent.
  views.noteChange("b");
  views.noteChange("a");
  assert.deepEqual(pushes, [{ id: "a", state: "expired" }]);
  await views.open({ id: "a" });
  assert.deepEqual(log, ["redeem code=2"]);
});

test("the keys that close and reload reach no menu, which would close or reload the whole window", async (t) => {
  const { opened, clock, pushes } = fakeArtifactViews();
  const { webContents: page } = await opened("a");
  const reload = t.mock.method(page, "reload").mock;
  const press = (key: string) => {
    const event = { preventDefault: t.mock.fn() };
    // The platform is "linux" here, so the keys go with Control.
    page.emit("before-input-event", event, { type: "keyDown", key, control: true });
    return event.preventDefault.mock.callCount();
  };
  // "n" is left alone, which shows that not every Control key is taken.
  assert.deepEqual(["w", "r", "n"].map(press), [1, 1, 0]);
  await nextTurn();
  assert.equal(reload.callCount(), 1);

  // At 45 minutes the entry has run out, so the key must not reload the page again.
  clock.now = 45 * MINUTE;
  press("r");
  await nextTurn();
  // The console would only show its sign-in, so the tab enters it anew.
  assert.deepEqual([reload.callCount(), pushes], [1, [{ id: "a", state: "expired" }]]);
});

test("a plain Escape gives the keyboard back, unless the member has clicked into the page", async () => {
  const { views, opened, pushes } = fakeArtifactViews();
  const { webContents: page } = await opened("a");
  const pressEscape = (more = {}) =>
    page.emit("before-input-event", {}, { type: "keyDown", key: "Escape", ...more });
  // Focus is refused for a view that isn't shown, so this has to come first.
  views.show("a", BOX);
  views.focus("a");
  // The click takes back what the focus set, and the Escape after it belongs to the page.
  page.emit("before-mouse-event", {}, { type: "mouseDown" });
  pressEscape();
  views.focus("a");
  // With Shift it is no plain Escape, and the way back stays open for the next one.
  pressEscape({ shift: true });
  assert.deepEqual(pushes, []);
  pressEscape();
  // The keyboard has already gone back, so a second Escape sends nothing more.
  pressEscape();
  assert.deepEqual(pushes, [{ id: "a" }]);
});
