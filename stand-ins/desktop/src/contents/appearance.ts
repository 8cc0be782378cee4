// How a page is laid out and drawn: size, zoom, theme, background and pictures of it.
import type { NativeTheme } from "electron";
import { ignoreGone, type Send } from "../chromium/connection.ts";
import { imageOfPng } from "../system/native-image.ts";
import type { Displays } from "../system/screen.ts";
import type { ContentsFeature } from "./page.ts";

/**
 * One zoom level multiplies the factor by this, so level 0 is factor 1 and level 2 is 1.2 ** 2 =
 * 1.44.
 */
const ZOOM_STEP = 1.2;

export function createAppearance(theme: NativeTheme, displays: Displays): ContentsFeature {
  return (page) => {
    // The last layout sent, as JSON. layOut compares against it, so a "resized" that changes
    // nothing costs no commands.
    let applied = "";
    page.zoom = page.preferences.zoomFactor ?? 1;

    /** Zoom is a smaller layout at a higher density. */
    function layOut(send: Send): Promise<unknown>[] {
      const density = displays.density() * page.zoom;
      // Left alone, Chromium streams one pixel for each CSS pixel, which looks blurred when dense.
      page.pictureScale = page.isViewed ? density : 1;
      // The floor of 1 keeps a tiny or empty page from getting a zero length. At zoom 1.25, a page
      // 800 wide is laid out 640 wide.
      const inCssPixels = (length: number) => Math.max(1, Math.round(length / page.zoom));
      // Metrics set through the debugger replace the page's size in the layout only; the picture
      // is still measured from the page itself.
      const { width, height, scale } = page.emulated ?? { ...page.size, scale: 1 };
      const picture = {
        width: Math.round(inCssPixels(page.size.width) * page.pictureScale),
        height: Math.round(inCssPixels(page.size.height) * page.pictureScale),
      };
      // For an 800 wide viewed page at zoom 1.25 on a display of density 2, the layout is 640 wide
      // at density 2.5, and the picture is 640 * 2.5 = 1600 wide.
      const metrics = {
        width: inCssPixels(width),
        height: inCssPixels(height),
        deviceScaleFactor: density,
        scale: page.pictureScale * scale,
        mobile: false,
        dontSetVisibleSize: true,
      };
      const wanted = JSON.stringify([metrics, picture, page.transparent]);
      if (wanted === applied) return [];
      applied = wanted;
      const color = page.transparent ? { r: 0, g: 0, b: 0, a: 0 } : undefined;
      return [
        send("Emulation.setVisibleSize", picture),
        send("Emulation.setDeviceMetricsOverride", metrics),
        send("Emulation.setDefaultBackgroundColorOverride", { color }),
      ];
    }

    const applyTheme = (send: Send) =>
      send("Emulation.setEmulatedMedia", {
        features: [
          { name: "prefers-color-scheme", value: theme.shouldUseDarkColors ? "dark" : "light" },
        ],
      });

    // Each session set up here gets the theme, but only the main one gets the layout.
    page.onSetUp(({ send }, isMain) => [
      send("Emulation.setUserAgentOverride", { userAgent: page.partition.session.getUserAgent() }),
      // Chromium has no window that could be in front, and only a focused page shows a caret.
      send("Emulation.setFocusEmulationEnabled", { enabled: true }),
      applyTheme(send),
      ...(isMain ? layOut(send) : []),
    ]);
    page.signals.on("resized", () => {
      if (page.target) Promise.all(layOut(page.send)).catch(ignoreGone);
    });
    // Whoever emits this receives the promises in its own array, and so can wait for the layout to
    // be applied.
    page.signals.on("layout-wanted", (commands) => commands.push(...layOut(page.send)));
    const onTheme = () => applyTheme(page.send).catch(ignoreGone);
    theme.on("updated", onTheme);
    // The theme object is shared between pages, so a closed page has to take its listener off.
    page.signals.once("closed", () => theme.off("updated", onTheme));

    function setZoomFactor(factor: number) {
      // Written as a negation so that NaN is refused along with zero and negative numbers.
      if (!(factor > 0)) throw new Error("'zoomFactor' must be a double greater than 0.0");
      page.zoom = factor;
      page.signals.emit("resized");
    }

    return {
      getZoomFactor: () => page.zoom,
      setZoomFactor,
      // Rounding to nine decimals hides the error of the logarithms, so a level of 3 that was set
      // reads back as 3.
      getZoomLevel: () => Math.round((Math.log(page.zoom) / Math.log(ZOOM_STEP)) * 1e9) / 1e9,
      setZoomLevel: (level) => setZoomFactor(ZOOM_STEP ** level),
      async capturePage(rect) {
        const { data } = await page.send("Page.captureScreenshot", { optimizeForSpeed: true });
        const image = imageOfPng(Buffer.from(data, "base64"));
        return rect ? image.crop(rect) : image;
      },
    };
  };
}
