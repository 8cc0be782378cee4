// What the bridge script does to the page's document and window.
import { MAC_TRAFFIC_LIGHTS, macTrafficLightsRight } from "../windows/title-bar.ts";
import type { PageIpc } from "./bridge-object.ts";

const SHELL_KIND = "desktop";

const PLATFORM_CLASSES: Partial<Record<NodeJS.Platform, string>> = {
  darwin: "ombrelay-platform-mac",
  win32: "ombrelay-platform-windows",
  linux: "ombrelay-platform-linux",
};

/** The little of the DOM that is used here; the shell is checked without the DOM's types. */
export type PageWindow = Pick<EventTarget, "addEventListener"> & {
  document: Pick<EventTarget, "addEventListener"> & { documentElement: RootElement | null };
};

type RootElement = {
  dataset: Record<string, string>;
  classList: { toggle(name: string, on: boolean): unknown };
  style: { setProperty(name: string, value: string): void };
};

/** Tells the page's style sheets where they run, and whether the window is in full screen. */
export function applyShellDocumentMarkers(
  { document }: PageWindow,
  platform: NodeJS.Platform,
  ipc: Pick<PageIpc, "subscription">,
) {
  const mark = () => document.documentElement && markRoot(document.documentElement, platform);
  // The script may run before the root element is parsed. The state changes before the page's
  // module scripts run.
  if (document.documentElement) mark();
  else document.addEventListener("readystatechange", mark, { once: true });

  ipc.subscription("ombrelay:window:fullScreen")((isFullScreen) => {
    document.documentElement?.classList.toggle("ombrelay-fullscreen", isFullScreen === true);
  });
}

function markRoot(root: RootElement, platform: NodeJS.Platform) {
  root.dataset.ombrelayShell = SHELL_KIND;
  for (const name of [`ombrelay-${SHELL_KIND}`, PLATFORM_CLASSES[platform]]) {
    if (name) root.classList.toggle(name, true);
  }
  if (platform !== "darwin") return;
  root.style.setProperty("--traffic-lights-right", `${macTrafficLightsRight()}px`);
  root.style.setProperty("--traffic-lights-gap", `${MAC_TRAFFIC_LIGHTS.gap}px`);
}

/** A context menu is a view of its own, which gets no event for a click or a key in the page. */
export function installMenuOverlayDismissListeners(
  window: Pick<PageWindow, "addEventListener">,
  ipc: Pick<PageIpc, "send">,
) {
  // A page can send itself such events too.
  const dismiss = ({ isTrusted }: Event) =>
    isTrusted && ipc.send("ombrelay:menu-overlay:dismiss", undefined);
  for (const type of ["pointerdown", "wheel", "keydown"]) {
    window.addEventListener(type, dismiss, { capture: true, passive: true });
  }
}
