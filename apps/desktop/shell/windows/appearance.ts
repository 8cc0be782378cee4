// How app windows and pane windows look on each system, and how they follow the theme.
import type {
  BrowserWindow,
  NativeImage,
  NativeTheme,
  BrowserWindowConstructorOptions as Options,
} from "electron";
import { macTrafficLightPosition, windowsTitleBarOverlay } from "./title-bar.ts";

/** Clear, so that the vibrancy shows, but not fully transparent. */
const MAC_BACKGROUND = "#00000001";

type Needs = {
  platform: NodeJS.Platform;
  nativeTheme: Pick<NativeTheme, "themeSource" | "shouldUseDarkColors">;
  displayName(): string;
  icon: NativeImage | null | undefined;
  /** The path of the app windows' bridge script. */
  bridgeScript: string;
  liveAppWindows(): BrowserWindow[];
  /** The app windows and the pane windows. */
  viewHostWindows(): BrowserWindow[];
};

export type Appearance = ReturnType<typeof createAppearance>;

export function createAppearance(needs: Needs) {
  const { platform, nativeTheme, icon } = needs;
  const vibrancy = () => (nativeTheme.shouldUseDarkColors ? "under-window" : "sidebar");
  const overlay = () => windowsTitleBarOverlay(nativeTheme.shouldUseDarkColors);

  const frame = (): Options => ({
    title: needs.displayName(),
    ...(icon && !icon.isEmpty() && { icon }),
    ...(platform === "darwin" && {
      titleBarStyle: "hidden",
      trafficLightPosition: macTrafficLightPosition(),
    }),
    ...(platform === "win32" && { titleBarStyle: "hidden", titleBarOverlay: overlay() }),
  });

  /** The caption buttons of Windows don't follow a change of the theme by themselves. */
  function applyWindowsTitleBarOverlay() {
    if (platform !== "win32") return;
    for (const window of needs.viewHostWindows()) {
      if (!window.isDestroyed()) window.setTitleBarOverlay(overlay());
    }
  }

  return {
    appWindowOptions: (): Options => ({
      width: 1180,
      height: 820,
      minWidth: 520,
      minHeight: 300,
      show: false,
      ...frame(),
      ...(platform === "win32" && { skipTaskbar: true }),
      ...(platform === "darwin" && {
        backgroundColor: MAC_BACKGROUND,
        vibrancy: vibrancy(),
        visualEffectState: "active",
      }),
      webPreferences: {
        preload: needs.bridgeScript,
        contextIsolation: true,
        nodeIntegration: false,
        sandbox: false,
        // A minimised window's page must keep following the engine's event stream.
        backgroundThrottling: false,
        // The PDF viewer.
        plugins: true,
      },
    }),
    paneWindowOptions: (): Options => ({
      width: 960,
      height: 720,
      minWidth: 360,
      minHeight: 280,
      show: true,
      autoHideMenuBar: true,
      ...frame(),
      webPreferences: { preload: undefined, backgroundThrottling: false, plugins: true },
    }),
    applyWindowsTitleBarOverlay,
    applyNativeTheme(mode: string): true {
      nativeTheme.themeSource = mode as NativeTheme["themeSource"];
      applyWindowsTitleBarOverlay();
      for (const window of platform === "darwin" ? needs.liveAppWindows() : []) {
        window.setVibrancy(vibrancy());
        window.setBackgroundColor(MAC_BACKGROUND);
      }
      return true;
    },
  };
}
