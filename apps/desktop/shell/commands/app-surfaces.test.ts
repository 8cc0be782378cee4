/*
 * Checks which folder is derived from the executable's path, with the platform passed in so that
 * both cases run on any system.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { createAppSurfaceCommands } from "./app-surfaces.ts";

test("the app's folder is the bundle on macOS and the executable's folder elsewhere", async () => {
  // Three steps up drop `Plenvo`, `MacOS` and `Contents`; on Windows one step drops `plenvo.exe`.
  for (const [platform, executable, folder] of [
    ["darwin", "/Applications/Plenvo.app/Contents/MacOS/Plenvo", "/Applications/Plenvo.app"],
    ["win32", String.raw`C:\Apps\Plenvo\plenvo.exe`, String.raw`C:\Apps\Plenvo`],
  ] as const) {
    const { updaterEnvironment } = createAppSurfaceCommands({
      platform,
      executablePath: () => executable,
      applyName: String,
      registerWindowsDisplayShortcut: async () => {},
    });
    assert.equal((await updaterEnvironment(null)).appBundlePath, folder);
  }
});
