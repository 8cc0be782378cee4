// The app's icon where the packaging does not set it: on windows, and in the Dock of an
// unpackaged run.
import { existsSync } from "node:fs";
import { join } from "node:path";
import { APP_IDENTITY } from "@ombrelay/foundation/build/build-identity";
import { firstExisting } from "@ombrelay/foundation/files/first-existing";
import type { App, NativeImage } from "electron";

const DEVELOPMENT_ICONS = ["icon.png", "128x128@2x.png", "icon-dev.icns"];

type Places = {
  /** What ships beside the code: in the source tree, or in the installed app. */
  ownResources: string;
  /** The installed app's resources folder, when there is one. */
  resourcesPath?: string;
  isDevMode: boolean;
};

type Needs = Places & {
  platform: NodeJS.Platform;
  app: Pick<App, "isPackaged"> & { dock?: { setIcon(image: NativeImage): void } };
  nativeImage: { createFromPath(path: string): NativeImage };
};

export function resolveAppIconPath({ ownResources, resourcesPath, isDevMode }: Places) {
  const development = isDevMode ? DEVELOPMENT_ICONS : [];
  return firstExisting([
    ...development.map((name) => join(ownResources, "icons", "dev", name)),
    join(ownResources, APP_IDENTITY.iconFolder, "icon.png"),
    ...(resourcesPath ? [join(resourcesPath, "icons", "icon.png")] : []),
  ]);
}

export function createAppIcons(needs: Needs) {
  const { platform, app, nativeImage, ownResources, resourcesPath } = needs;

  function load(path: string | undefined): NativeImage | undefined {
    const image = path && existsSync(path) ? nativeImage.createFromPath(path) : undefined;
    return image?.isEmpty() ? undefined : image;
  }

  const image = load(resolveAppIconPath(needs));
  let dockImage: NativeImage | undefined;

  /** The window icon fills its square, so beside other Dock icons it would look too large. */
  const macDefaultDockImage = () =>
    (dockImage ??=
      load(resourcesPath && join(resourcesPath, "icon.icns")) ??
      load(join(ownResources, APP_IDENTITY.iconFolder, "icon-macos.png")) ??
      image);

  return {
    /** The icon of every window; none when its file is missing or holds no image. */
    image,

    /** An unpackaged macOS run would show the runtime's icon. Anywhere else this does nothing. */
    applyDockIcon(): void {
      if (platform !== "darwin" || !app.dock || app.isPackaged) return;
      const icon = macDefaultDockImage();
      if (icon) app.dock.setIcon(icon);
    },
  };
}
