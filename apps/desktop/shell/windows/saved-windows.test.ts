/*
 * Checks what a quit writes about the open windows and what the next start makes of it, damaged
 * records and changed screens included. `setUp` ties fake windows to a record file in a temporary
 * folder, and its `restored` reads that file through a second `createSavedWindows`. The two share
 * nothing but the file, as two runs of the app would. The later tests need no file: they hand
 * records straight to `windowsToRestore`, and bounds to `cascadeFrom`.
 */
import assert from "node:assert/strict";
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { cascadeFrom } from "./placement.ts";
import { createSavedWindows, type WindowPlace, windowsToRestore } from "./saved-windows.ts";
import { fakeWindow } from "./testing/fake-windows.ts";

const screen = { x: 0, y: 0, width: 1920, height: 1080 };
const bounds = { x: 10, y: 20, width: 800, height: 600 };

function setUp(t: TestContext, urls: string[]) {
  const folder = mkdtempSync(join(tmpdir(), "saved-windows-"));
  t.after(() => rmSync(folder, { recursive: true }));
  const file = join(folder, "app-windows.json");
  const windows = urls.map((url) => {
    // Halves show which way the record rounds: `Math.round` goes up, so 100.5 becomes 101 and -2.5
    // becomes -2.
    const window = fakeWindow({ ...bounds, x: 100.5, y: -2.5 });
    window.page.url = url;
    return window;
  });
  // The same array is handed out at each call, so a test that shortens `windows` changes what
  // counts as open.
  const needs = { file, liveAppWindows: () => windows, workAreas: () => [screen] };
  /** The windows that the next start would open. */
  async function restored() {
    const places: WindowPlace[] = [];
    // A new instance starts with its own flags, so a `saveForQuit` on the outer one doesn't stop
    // this reading.
    await createSavedWindows(needs).restoreAppWindows((place) => places.push(place));
    return places;
  }
  return { ...createSavedWindows(needs), file, windows, restored };
}

test("the last twelve windows that have a route come back in order", async (t) => {
  const routes = Array.from({ length: 15 }, (_, at) => `#/session/${at}`);
  // Neither has a route: the second is "#/" and 2047 characters, 2049 in all and one over the
  // limit. Standing last, they also show that windows without a route go before the cut to twelve;
  // the other way round only ten would be left.
  const unrouted = ["about:blank", `file:///a#/${"x".repeat(2047)}`];
  const saved = setUp(t, [...routes.map((route) => `file:///a${route}`), ...unrouted]);
  saved.saveAppWindows();
  const place = { bounds: { ...bounds, x: 101, y: -2 }, maximized: false };
  const expected = routes.slice(3).map((route) => ({ route, ...place }));
  // Compared as text, so the order of the keys counts too.
  assert.equal(readFileSync(saved.file, "utf8"), JSON.stringify({ version: 1, windows: expected }));
  assert.deepEqual(await saved.restored(), expected);
});

test("a window that closes on the shutdown page doesn't replace the quit's record", async (t) => {
  const saved = setUp(t, ["file:///a#/session"]);
  saved.saveForQuit();
  // This address has no route, so a save that still wrote now would leave an empty list.
  saved.windows[0]!.page.url = "data:text/html,stopping";
  saved.saveAppWindows();
  assert.equal((await saved.restored())[0]?.route, "#/session");
});

test("a quit while the windows come back opens no more of them, and forgets none", async (t) => {
  const saved = setUp(t, ["file:///a#/one", "file:///a#/two", "file:///a#/three"]);
  saved.saveAppWindows();
  // One window is open while the record holds three, as in the middle of a restore.
  saved.windows.length = 1;
  // The quit comes from within the first opening. Its save is turned away because the restore is
  // running, and the flag it sets ends the loop before the second window.
  const open = t.mock.fn(saved.saveForQuit);
  await saved.restoreAppWindows(open);
  assert.equal(open.mock.callCount(), 1);
  assert.equal((await saved.restored()).length, 3);
});

test("a reopened window whose page crashes costs none of the others", async (t) => {
  t.mock.method(console, "warn", () => {});
  const saved = setUp(t, ["file:///a#/one", "file:///a#/two", "file:///a#/three"]);
  saved.saveAppWindows();
  const open = t.mock.fn(async () => assert.fail("ERR_FAILED"));
  await saved.restoreAppWindows(open);
  assert.equal(open.mock.callCount(), 3);
});

test("a record that is missing, cut off or of another version restores nothing", async (t) => {
  t.mock.method(console, "warn", () => {});
  const saved = setUp(t, []);
  assert.deepEqual(await saved.restored(), []);
  // The first text fails to parse. The second has an entry that would do in version 1, so only the
  // version can rule it out.
  for (const text of [
    '{"version":1,"win',
    '{"version":2,"windows":[{}]}',
    '{"version":1}',
    "null",
  ]) {
    writeFileSync(saved.file, text);
    assert.deepEqual(await saved.restored(), [], text);
  }
});

test("a damaged entry loses only what is damaged", () => {
  // Each fault spoils one value of bounds that are usable otherwise, so each refusal has a single
  // cause.
  const unusable = [
    { width: 519 },
    { height: 479 },
    { y: -9 },
    { x: 1840 },
    { x: -80 },
    { x: "1" },
  ];
  const windows = [
    ...unusable.map((fault) => ({ route: "#/a", bounds: { ...bounds, ...fault } })),
    "no entry",
    { route: "https://a.example/", bounds, maximized: "true" },
  ];
  // Eight entries give seven windows: the bare string is dropped, and the last entry loses its
  // route and its "true", which isn't a boolean, but keeps its bounds.
  assert.deepEqual(windowsToRestore({ version: 1, windows }, [screen]), [
    ...unusable.map(() => ({ route: "#/a", bounds: undefined, maximized: false })),
    { route: undefined, bounds, maximized: false },
  ]);
});

test("a window of a larger screen comes back whole on the one that is left, and else as it was", () => {
  const beside = { x: 1920, y: 0, width: 2560, height: 1440 };
  const restoredTo = (bounds: object, screens: (typeof screen)[]) =>
    windowsToRestore({ version: 1, windows: [{ route: "#/a", bounds }] }, screens)[0]?.bounds;
  const large = { x: 100, y: 100, width: 2400, height: 1300 };
  // Ends at 1927 and 1087, 7 past the screen each way, and is still left as it is.
  const rightHalf = { x: 953, y: 0, width: 974, height: 1087 };
  assert.deepEqual(restoredTo(large, [screen, beside]), large);
  assert.deepEqual(restoredTo(rightHalf, [screen]), rightHalf);
  assert.deepEqual(restoredTo(large, [screen]), screen);
  // 1500 + 800 reaches 2300, so the window moves left to 1920 - 800 = 1120 and keeps its size.
  assert.deepEqual(restoredTo({ ...bounds, x: 1500 }, [screen]), { ...bounds, x: 1120 });
});

// Each new window is shifted by 28. In the first case 1128 + 800 would pass 1920, so x starts
// again at 0. In the second the size shrinks by the shift. In the third 530 - 28 would be 502, but
// the width stops at 520 and the height at 480, even though the window then passes the edge.
for (const { from, area = screen, opens } of [
  { from: { ...bounds, x: 1100 }, opens: { ...bounds, x: 0, y: 48 } },
  { from: screen, opens: { x: 28, y: 28, width: 1892, height: 1052 } },
  {
    from: { x: 0, y: 0, width: 530, height: 490 },
    area: { x: 0, y: 0, width: 530, height: 490 },
    opens: { x: 28, y: 28, width: 520, height: 480 },
  },
]) {
  test(`a window opened from one ${from.width} wide at ${from.x} doesn't hide it`, () => {
    assert.deepEqual(cascadeFrom(from, area), opens);
  });
}
