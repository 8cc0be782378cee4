/*
 * Runs the Start menu shortcut against a real temporary folder, with a fake shell that stores a
 * shortcut's details as JSON. The tests change the display name or let the shell refuse, register
 * again, and then compare the folder listing, the marker file and the number of writes. Each test
 * begins with the installer's shortcut in place.
 */
import assert from "node:assert/strict";
import { existsSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { DEFAULT_BRAND_NAME } from "@ombrelay/foundation/build/display-name";
import { temporaryFolder } from "@ombrelay/foundation/testing/temporary-folder";
import type { ShortcutDetails } from "electron";
import { plainImage } from "./testing/plain-image.ts";
import { createWindowsShortcut } from "./windows-shortcut.ts";

async function setUp(t: TestContext, platform: NodeJS.Platform = "win32") {
  const folder = await temporaryFolder(t, { "programs/Installed.lnk": "" });
  const programs = join(folder, "programs");
  const marker = join(folder, "marker.txt");
  const icon = join(folder, "stock.ico");
  const state = { name: "", writes: 0, refuses: false };
  const shortcut = createWindowsShortcut({
    platform,
    files: {
      stockIcoFile: icon,
      windowsBrandShortcutMarker: marker,
      windowsStartMenuPrograms: programs,
    },
    shell: {
      // The file is written even when the answer is a refusal, so the refusal test also proves
      // that the temporary shortcut is cleaned up. Refused writes count too.
      writeShortcutLink(path: string, _operation: unknown, details?: ShortcutDetails) {
        state.writes += 1;
        writeFileSync(path, JSON.stringify(details));
        return !state.refuses;
      },
      readShortcutLink: (path) => JSON.parse(readFileSync(path, "utf8")),
    },
    executablePath: String.raw`C:\Apps\plenvo.exe`,
    appId: "app.id",
    appName: "Installed",
    displayName: () => state.name,
    iconImage: () => plainImage,
  });
  const listed = () => readdirSync(programs);
  async function register(name: string) {
    state.name = name;
    await shortcut.registerWindowsDisplayShortcut();
    return listed();
  }
  return { ...shortcut, register, listed, state, programs, marker, icon };
}

test("one shortcut follows the display name and is written only when needed", async (t) => {
  const { register, state, programs, marker, icon } = await setUp(t);
  // The colon and the slash can't stand in a file name and become dashes. The installer's shortcut
  // goes, because the path for `appName` is among the former ones.
  assert.deepEqual(await register("Acme: Sales/EU"), ["Acme- Sales-EU.lnk"]);
  const shortcutPath = join(programs, "Acme- Sales-EU.lnk");
  assert.deepEqual(JSON.parse(readFileSync(marker, "utf8")), {
    shortcutPath,
    target: String.raw`C:\Apps\plenvo.exe`,
    cwd: String.raw`C:\Apps`,
    description: "Acme: Sales/EU organization desktop",
    icon,
    iconIndex: 0,
    appUserModelId: "app.id",
  });
  assert.ok(existsSync(icon));

  await register("Acme: Sales/EU");
  assert.equal(state.writes, 1);
  rmSync(shortcutPath);
  // The marker still matches, but the file is gone, so it must be written again. The queue lets
  // the second run start after the first, where it finds file and marker in order: one more write,
  // not two.
  await Promise.all([register("Acme: Sales/EU"), register("Acme: Sales/EU")]);
  assert.equal(state.writes, 2);
  // A blank name trims to nothing and falls back to the default. The marker leads to the previous
  // shortcut, which is removed.
  assert.deepEqual(await register(" "), [`${DEFAULT_BRAND_NAME}.lnk`]);
});

test("a refused write leaves the old shortcut, and the next run tries again", async (t) => {
  const { register, listed, state } = await setUp(t);
  state.refuses = true;
  await assert.rejects(register("Installed"), /Windows rejected the organization shortcut: /);
  assert.deepEqual(listed(), ["Installed.lnk"]);
  state.refuses = false;
  // The refused run wrote no marker, so the old shortcut is found through `appName` alone.
  assert.deepEqual(await register("New"), ["New.lnk"]);
});

test("a former name in other letter case is not removed: on Windows it is the new file", async (t) => {
  const { register } = await setUp(t);
  assert.ok((await register("INSTALLED")).includes("Installed.lnk"));
});

test("removing finds the shortcut through an older version's marker too", async (t) => {
  const { removeWindowsBrandShortcut, listed, programs, marker } = await setUp(t);
  // A bare path is not JSON, so it is taken as plain text, and trimming drops the line end.
  writeFileSync(marker, `${join(programs, "Installed.lnk")}\r\n`);
  await removeWindowsBrandShortcut();
  assert.deepEqual([listed(), existsSync(marker)], [[], false]);
});

test("other systems get no shortcut", async (t) => {
  const { register, icon } = await setUp(t, "linux");
  // The platform check comes before the whole job, so not even the icon file is written.
  assert.deepEqual([await register("New"), existsSync(icon)], [["Installed.lnk"], false]);
});
