// The desktop stand-in with its example app: a bridge call, a key's way through the viewer, and rest.
import { setTimeout as pause } from "node:timers/promises";
import type { Page } from "playwright-core";
import { timeBareEvaluations } from "../../stand-ins/desktop/src/testing/bare-evaluations.ts";
import { type RunningApp, runApp } from "../../stand-ins/desktop/src/testing/run-app.ts";
import { launchViewerBrowser } from "../../stand-ins/desktop/src/testing/viewer-browser.ts";
import type { Line } from "./lines.ts";
import { compare, median } from "./measuring.ts";

const CALLS = 300;
const KEYS = 40;
const REST_MS = 3000;

export async function measureDesktop(): Promise<Line[]> {
  const app = await runApp({ headless: false });
  const browser = await launchViewerBrowser();
  try {
    const lines = [await measureBridge(app)];
    // Each density gets a page of its own, closed before the next opens, so only one viewer is
    // being measured at a time.
    for (const density of [1, 2]) {
      const viewport = { width: 1180, height: 794 };
      const viewer = await browser.newPage({ viewport, deviceScaleFactor: density });
      lines.push(...(await measureViewer(app, viewer, density)));
      await viewer.close();
    }
    return lines;
  } finally {
    await Promise.all([browser.close(), app.stop()]);
  }
}

async function measureBridge({ inPage }: RunningApp): Promise<Line> {
  // The loop and its clock run inside the app's page, so one evaluation covers all 300 calls and
  // its own cost stays out of the mean. A run of 600 ms gives 2 ms a call.
  const calls = `(async () => {
    const start = performance.now();
    for (let call = 0; call < ${CALLS}; call++) await example.invoke("echo", { call });
    return (performance.now() - start) / ${CALLS};
  })()`;
  const { ratio, ours, theirs } = await timeBareEvaluations((bare) =>
    compare(
      9,
      async () => Number(await inPage(calls)),
      () => bare(CALLS),
    ),
  );
  return {
    what: "A call over the bridge",
    against: "a bare Runtime.evaluate",
    value: ratio,
    aim: { atMost: 2 },
    from: `${ours.toFixed(2)} / ${theirs.toFixed(2)} ms`,
  };
}

/** Runs in the viewer: counts the pictures it draws, and times the first after each key. */
const WATCH_PICTURES = `{
  const { prototype } = ImageBitmapRenderingContext;
  const draw = prototype.transferFromImageBitmap;
  Object.assign(window, { pictures: 0, delays: [] });
  let pressed;
  addEventListener("keydown", (event) => (pressed = event.timeStamp), true);
  prototype.transferFromImageBitmap = function (bitmap) {
    draw.call(this, bitmap);
    pictures++;
    const since = pressed;
    pressed = undefined;
    if (since) requestAnimationFrame(() => delays.push(performance.now() - since));
  };
}`;

async function measureViewer(app: RunningApp, viewer: Page, density: number): Promise<Line[]> {
  // Must come before the page loads, so that drawing is already being watched when the viewer's
  // own scripts start.
  await viewer.addInitScript(WATCH_PICTURES);
  await viewer.goto(app.report.viewer);
  // The canvas is as wide as the viewport times the density, 2360 pixels at density 2. Waiting for
  // that width keeps keys from being sent before the viewer has its full size.
  await viewer.locator(`canvas[width="${1180 * density}"]`).waitFor();
  // The focus set here also stays for the rest period, which is measured with the caret in this
  // field.
  await app.inPage(`note.value = ""; note.focus()`);
  for (let key = 0; key < KEYS; key++) {
    await pause(150);
    await viewer.keyboard.press("x");
  }
  // Leaves time for the last key's picture to arrive and its delay to be recorded.
  await pause(1000);
  // One expression does both: it sets the count to zero and returns the delays. The pictures drawn
  // for the keys are thus left out of the count at rest, where a single picture already misses the
  // aim.
  const delay = median(await viewer.evaluate<number[]>("pictures = 0, delays"));
  await pause(REST_MS);
  return [
    {
      what: `From a key to its picture in the viewer, median, at density ${density}`,
      against: "",
      value: delay,
      unit: "ms",
      aim: { atMost: 60 },
    },
    {
      what: `Pictures in ${REST_MS / 1000} s of rest with the caret in a field, at density ${density}`,
      against: "",
      value: await viewer.evaluate<number>("pictures"),
      aim: { atMost: 0 },
    },
  ];
}
