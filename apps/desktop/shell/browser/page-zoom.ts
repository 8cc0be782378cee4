// Each tab has a zoom of its own. Level 0 is 100 %, and a step is about 10 %.
import type { Input, WebContents } from "electron";

const PAGE_ZOOM_STEP = 0.5;
const PAGE_ZOOM_MIN = -5;
const PAGE_ZOOM_MAX = 5;

type ZoomStep = "in" | "out" | "reset";
type Key = Pick<Input, "type" | "key" | "control" | "meta" | "alt">;

export function installPageZoom(page: WebContents, mac: boolean) {
  page.on("before-input-event", (event, input) => {
    const step = pageZoomStep(input, mac);
    if (!step) return;
    // Or the menu's shortcut would zoom the whole app.
    event.preventDefault();
    page.setZoomLevel(nextPageZoomLevel(page.getZoomLevel(), step));
  });
}

export function pageZoomStep(
  { type, key, control, meta, alt }: Key,
  mac: boolean,
): ZoomStep | null {
  if (type !== "keyDown" || alt || !(mac ? meta : control)) return null;
  if (key === "+" || key === "=") return "in";
  if (key === "-" || key === "_") return "out";
  return key === "0" ? "reset" : null;
}

export function nextPageZoomLevel(level: number, step: ZoomStep): number {
  if (step === "reset") return 0;
  const next = level + (step === "in" ? PAGE_ZOOM_STEP : -PAGE_ZOOM_STEP);
  return Math.min(Math.max(next, PAGE_ZOOM_MIN), PAGE_ZOOM_MAX);
}
