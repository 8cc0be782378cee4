// The theme and the zoom, which all windows share.
import type { DesktopBridge } from "@ombrelay/types/desktop/bridge";
import type { MenuZoom } from "@ombrelay/types/desktop/menu";
import { createSavedStore } from "./store.ts";

const ZOOM_PERCENT = { least: 60, most: 200, step: 10 };

export function createAppearance({ invokeDesktop }: DesktopBridge) {
  const theme = createSavedStore<"system" | "light" | "dark">("theme", "system");
  const zoomPercent = createSavedStore("zoom", 100);

  function applyTheme() {
    document.documentElement.dataset["theme"] = theme.get();
    void invokeDesktop("__setNativeTheme", theme.get());
  }
  // The store holds percent, while the desktop is sent a factor: 110 goes out as 1.1.
  const applyZoom = () => void invokeDesktop("__setZoomFactor", zoomPercent.get() / 100);

  return {
    theme,
    start() {
      // The saved values are applied once here; the subscriptions below carry over later changes.
      applyTheme();
      applyZoom();
      theme.subscribe(applyTheme);
      zoomPercent.subscribe(applyZoom);
    },
    zoom(way: MenuZoom) {
      const { least, most, step } = ZOOM_PERCENT;
      // "reset" ignores the current value. From 200, "in" gives 210, which the next line cuts back
      // to 200; a step down from 60 likewise stays at 60.
      const next = way === "reset" ? 100 : zoomPercent.get() + (way === "in" ? step : -step);
      zoomPercent.set(Math.min(most, Math.max(least, next)));
    },
  };
}
