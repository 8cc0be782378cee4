/*
 * Checks which icon file wins for windows and for the Dock, using real temporary folders and a
 * fake `nativeImage` whose images are their files' text. Each case lists the files that exist and
 * the text expected in both places.
 */
import assert from "node:assert/strict";
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { temporaryFolder } from "@ombrelay/foundation/testing/temporary-folder";
import type { NativeImage } from "electron";
import { createAppIcons } from "./app-icons.ts";

// An image here is its file's text; an empty file is an empty image.
const nativeImage = {
  createFromPath(path: string) {
    const text = readFileSync(path, "utf8");
    return { isEmpty: () => !text, toDataURL: () => text } as NativeImage;
  },
};

const OWN = { "own/icons/icon.png": "square", "own/icons/icon-macos.png": "inset" };
const DEVELOPMENT = { ...OWN, "own/icons/dev/icon.png": "development" };

// A case without `window` or `dock` expects undefined there: no image was found, or `setIcon` was
// never called.
for (const { name, files, window, dock, isPackaged = false, isDevMode = false } of [
  { name: "the Dock takes the inset icon", files: DEVELOPMENT, window: "square", dock: "inset" },
  {
    name: "development mode and the bundle have icons of their own",
    files: { ...DEVELOPMENT, "shipped/icon.icns": "bundle" },
    isDevMode: true,
    window: "development",
    dock: "bundle",
  },
  {
    name: "an unreadable image is passed over",
    files: { "shipped/icons/icon.png": "shipped", "shipped/icon.icns": "" },
    window: "shipped",
    dock: "shipped",
  },
  { name: "a packaged app keeps its Dock icon", files: OWN, isPackaged: true, window: "square" },
  { name: "without files there is no icon", files: {} },
]) {
  test(name, async (t) => {
    const folder = await temporaryFolder(t, files as Record<string, string>);
    let shown: string | undefined;
    const setIcon = (image: NativeImage) => {
      shown = image.toDataURL();
    };
    // The platform is fixed to macOS, since `applyDockIcon` does nothing elsewhere.
    const icons = createAppIcons({
      platform: "darwin",
      app: { isPackaged, dock: { setIcon } },
      nativeImage,
      ownResources: join(folder, "own"),
      resourcesPath: join(folder, "shipped"),
      isDevMode,
    });
    // Must run before the comparison, because `shown` is set only through `setIcon`.
    icons.applyDockIcon();
    assert.deepEqual([icons.image?.toDataURL(), shown], [window, dock]);
  });
}
