/*
 * Tests the system features against one running example app, which is started before the tests and
 * stopped after them all. inMain calls Electron in the app's main process, while control stands on
 * the member's side: it sets faults, reads what was shown and uses the menu. Because the app is
 * shared, what one test leaves behind is there for the next. The image test at the end calls its
 * module directly.
 */
import assert from "node:assert/strict";
import { existsSync } from "node:fs";
import { readlink, symlink } from "node:fs/promises";
import { join } from "node:path";
import { after, test } from "node:test";
import { PNG } from "pngjs";
import { runApp } from "../testing/run-app.ts";
import { startSite } from "../testing/site.ts";
import { imageOfPng } from "./native-image.ts";

const { control, inMain, report, stop } = await runApp();
after(stop);

for (const [fault, expected] of [
  [undefined, /^secret false$/],
  ["keychain-rotated", /^secret true$/],
  ["keychain-denied", /temporarily unavailable/],
  ["keychain-wrong-key", /^Error while decrypting/],
  ["keychain-seal-refused", /^Error while encrypting/],
  ["keychain-unavailable", /not available/],
] as const) {
  test(`secure storage with ${fault ?? "no fault"}`, async () => {
    await control.setFaults(...(fault ? [fault] : []));
    // Success and failure both become one string to match. If the sealed bytes still contain the
    // text, the bare rejection has no error to read a message from, so the call itself fails.
    const outcome = await inMain(({ safeStorage }) =>
      safeStorage
        .encryptStringAsync("secret")
        .then((bytes) => (bytes.includes("secret") ? Promise.reject() : bytes))
        .then((bytes) => safeStorage.decryptStringAsync(bytes))
        .then(
          ({ result, shouldReEncrypt }) => `${result} ${shouldReEncrypt}`,
          (error) => error.message,
        ),
    );
    assert.match(outcome, expected);
  });
}

test("a link goes to the trash as a link", async () => {
  const link = join(report.home, "link");
  await symlink(report.userData, link);
  await inMain(({ shell }, path) => shell.trashItem(path), link);
  const { movedTo } = await control.nextShown("trashed");
  // readlink fails on anything but a link, so this shows that the link moved and its folder wasn't
  // copied in its place.
  assert.deepEqual([existsSync(link), await readlink(movedTo)], [false, report.userData]);
});

test("an address opens in the member's browser, which the app doesn't see", async (t) => {
  const site = await startSite();
  t.after(site.stop);
  // The site redirects "/to?/welcome" to "/welcome" and uses the path as the title, so the title
  // awaited below proves that the redirect was followed.
  await inMain(({ shell }, url) => shell.openExternal(url), `${site.address}/to?/welcome`);
  await control.waitForWindow(({ foreign, title }) => foreign && title === "/welcome");
  const seen = await inMain(({ BrowserWindow }) => [
    BrowserWindow.getAllWindows().length,
    BrowserWindow.getFocusedWindow(),
  ]);
  // The app counts just its own window, and none as focused while the foreign one is in front.
  assert.deepEqual(seen, [1, null]);
});

test("a menu shows no separator at its ends or twice, and a disabled item can't be clicked", async () => {
  await inMain(({ Menu }) => {
    const line = { type: "separator" } as const;
    const submenu = [
      line,
      { role: "undo" as const },
      line,
      line,
      { label: "Off", enabled: false },
      line,
    ];
    Menu.setApplicationMenu(Menu.buildFromTemplate([{ label: "Edit", submenu }]));
  });
  const [edit] = await control.menu();
  // Of the six entries, the first and last lines are dropped and the middle two become one, whose
  // label is empty.
  assert.deepEqual(
    edit?.submenu?.map(({ label }) => label),
    ["Undo", "", "Off"],
  );
  await assert.rejects(control.clickMenu("Edit", "Off"), /offers no "Edit > Off"/);
});

test("a smaller image takes no colour from clear pixels, and its bitmap is blue first", () => {
  const png = new PNG({ width: 2, height: 2 });
  png.data = Buffer.from("ff0000ff00ff0000ff0000ff00ff0000", "hex");
  // The left column is opaque red and the right one clear green. Width 1 gives height 1, and the
  // one pixel averages all four: red stays 255, alpha is 510 / 4 = 127.5, rounded to 128.
  // Multiplied by alpha, red becomes 128, hence 00 00 80 80.
  const small = imageOfPng(imageOfPng(PNG.sync.write(png)).resize({ width: 1 }).toPNG());
  assert.deepEqual(small.getSize(), { width: 1, height: 1 });
  assert.equal(small.toBitmap().toString("hex"), "00008080");
  assert.ok(imageOfPng(Buffer.from("no picture")).isEmpty());
});
