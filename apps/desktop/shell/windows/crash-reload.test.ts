/*
 * Checks the crash handler and the kept dialog words with fakes instead of real windows. `setUp`
 * gives the handler a clock that moves only by hand and one list, `seen`, to which reloads,
 * relaunches, dialog titles and clipboard texts are added as they happen. A test therefore proves
 * both what happened and in which order with a single comparison. The last test leaves the handler
 * out and passes words from one `createDialogWords` to another through a file.
 */
import assert from "node:assert/strict";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { createCrashReload } from "./crash-reload.ts";
import { createDialogWords } from "./dialog-words.ts";

/**
 * Gives a path only and writes no file, so words read from it start out in English.
 */
function wordsFile(t: TestContext) {
  const folder = mkdtempSync(join(tmpdir(), "dialog-words-"));
  t.after(() => rmSync(folder, { recursive: true }));
  return join(folder, "dialog-words.json");
}

/** `presses` are the labels of the buttons that the member presses, one for each dialog. */
function setUp(t: TestContext, presses: string[]) {
  t.mock.method(console, "warn", () => {});
  const seen: string[] = [];
  const clock = { now: 0 };
  const onDeparture = createCrashReload({
    now: () => clock.now,
    reload: () => seen.push("reload"),
    relaunch: () => seen.push("relaunch"),
    writeClipboard: (text) => seen.push(text),
    about: () => "Acme 1.0.0 on linux x64",
    words: () => createDialogWords({ file: wordsFile(t) }).get("Acme"),
    // The title is recorded before the press is looked up. Once `presses` is used up the dialog
    // fails, yet it still shows in `seen`.
    async showMessageBox({ message, buttons = [] }) {
      seen.push(message);
      const label = presses.shift();
      if (!label) throw new Error("no screen");
      return { response: buttons.indexOf(label) };
    },
  });
  // The calls start one after another without waiting, so a later departure can arrive while the
  // dialog of an earlier one is still open.
  const depart = (times: number, reason = "killed") =>
    Promise.all(Array.from({ length: times }, () => onDeparture({ reason })));
  return { seen, clock, depart };
}

const RELOADS = ["reload", "reload", "reload"];
const DIALOG = "Acme stopped working";

test("three reloads in five minutes, then one dialog; later the page is reloaded again", async (t) => {
  const { seen, clock, depart } = setUp(t, ["Close"]);
  await depart(2, "clean-exit");
  // Three departures reload, the fourth opens the dialog, and the fifth finds it open and adds
  // nothing.
  await depart(5);
  // Exactly five minutes: a departure of that age no longer counts, since the handler keeps only
  // younger ones.
  clock.now = 5 * 60_000;
  await depart(1);
  assert.deepEqual(seen, [...RELOADS, DIALOG, "reload"]);
});

test("Copy details shows the dialog again, and Restart relaunches", async (t) => {
  const time = "2026-03-01T10:00:00.000Z";
  t.mock.timers.enable({ apis: ["Date"], now: Date.parse(time) });
  const { seen, depart } = setUp(t, ["Copy details", "Restart"]);
  await depart(4);
  const details = `Acme 1.0.0 on linux x64\nThe app's page has gone 4 times in 5 minutes:${`\n${time} killed`.repeat(4)}`;
  assert.deepEqual(seen, [...RELOADS, DIALOG, details, DIALOG, "relaunch"]);
});

test("a dialog that failed is tried again at the next departure", async (t) => {
  const { seen, depart } = setUp(t, []);
  await depart(4);
  // The three reloads still count, so this fifth departure goes straight to the dialog.
  await depart(1);
  assert.deepEqual(seen, [...RELOADS, DIALOG, DIALOG]);
});

test("the page's words serve the next run, with English for what it left out", (t) => {
  const file = wordsFile(t);
  writeFileSync(file, "{ cut off");
  const words = createDialogWords({ file });
  words.set({ crashTitle: "{appName} hängt", crashClose: "Zu", other: "x" });
  // Neither an empty string nor a number replaces a word, so "Zu" stays and Restart stays English.
  words.set({ crashClose: "", crashRestart: 7 });
  // `$&` has a special meaning in a replacement string, so this name shows that it is inserted
  // literally.
  const next = createDialogWords({ file }).get("$& Co");
  assert.deepEqual(
    [next.crashTitle, next.crashClose, next.crashRestart, "other" in next],
    ["$& Co hängt", "Zu", "Restart", false],
  );
});
