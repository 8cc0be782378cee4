// What every native view needs to lie exactly over a box of a window's page.
import { firstOf } from "@ombrelay/foundation/async/first-of";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import type { Bounds, Still } from "@ombrelay/types/desktop/native-views";
import type { BrowserWindow, Rectangle, View, WebContents } from "electron";

/** A capture can hang, and the menu that waits for it must open. */
export const STILL_TIMEOUT_MS = 250;

/** The box that a page sent, unless it has no area or holds anything but finite numbers. */
export function wholeBox(sent: unknown): Bounds | undefined {
  const { x, y, width, height } = fieldsOf(sent) as Bounds;
  const isWhole = [x, y, width, height].every(Number.isFinite) && width > 0 && height > 0;
  return isWhole ? { x, y, width, height } : undefined;
}

/** From CSS pixels to the window's. Rounding the edges, not the size, leaves no gap between boxes. */
export function scaleRendererBounds(box: Bounds, zoom: number): Rectangle {
  const scaled = (length: number) => Math.round(length * (zoom > 0 ? zoom : 1));
  const [x, y] = [scaled(box.x), scaled(box.y)];
  return { x, y, width: scaled(box.x + box.width) - x, height: scaled(box.y + box.height) - y };
}

/** 1 for a page that is gone. */
export function zoomFactorOf(page: WebContents | undefined): number {
  const factor = page && !page.isDestroyed() ? page.getZoomFactor() : 1;
  return factor > 0 ? factor : 1;
}

export const windowZoomOf = (window: BrowserWindow) =>
  window.isDestroyed() ? 1 : zoomFactorOf(window.webContents);

export const holdsView = (window: BrowserWindow, view: View) =>
  !window.isDestroyed() && window.contentView.children.includes(view);

/** Takes the view out of whichever of the windows holds it. */
export function detachView(view: View, windows: (BrowserWindow | undefined)[]) {
  for (const window of windows) {
    if (window && holdsView(window, view)) window.contentView.removeChildView(view);
  }
}

export function closePage(page: WebContents | undefined) {
  if (page && !page.isDestroyed()) page.close();
}

/** A picture of the page that lies over the box; null when none can be taken quickly. */
export async function stillOf(
  page: WebContents,
  box: Bounds,
  window: BrowserWindow,
): Promise<Still | null> {
  // Behind other windows a page is captured at the wrong scale.
  if (page.isDestroyed() || window.isDestroyed() || !window.isFocused()) return null;
  const zoom = windowZoomOf(window);
  const { x, y } = scaleRendererBounds(box, zoom);
  const image = await firstOf(page.capturePage(), { ms: STILL_TIMEOUT_MS }).catch(() => undefined);
  if (!image || image.isEmpty()) return null;
  const { width: pixelWidth, height: pixelHeight } = image.getSize();
  return { src: image.toDataURL(), x: x / zoom, y: y / zoom, pixelWidth, pixelHeight };
}
