// Makes a tab draw, for a screenshot or before an input. A parked tab draws only on request.
import { firstOf } from "@ombrelay/foundation/async/first-of";
import { type TabChannel, within } from "./channel.ts";

/** A way of capturing that can't work in the tab's state hangs instead of failing. */
const CAPTURE_TIMEOUT_MS = 3000;

/** A screencast begins with a frame, unless the tab has none to show. */
const FRAME_MS = 150;

const TAB_NOT_PICTURED =
  "The browser tab could not be pictured just now. Read the page with web_snapshot instead.";

/** Until a tab has drawn a frame, the debugger acknowledges its input but no page gets it. */
export async function drawFrame(tab: TabChannel) {
  const drawn = Promise.withResolvers<true>();
  const stopListening = tab.on("Page.screencastFrame", () => drawn.resolve(true));
  try {
    await whileDrawing(tab, async () => {
      if (await firstOf(drawn.promise, { ms: FRAME_MS })) return;
      // Capturing takes far longer. It is waited for to its end, since a shrunk tab has its full size
      // meanwhile, and a click would miss. The picture is thrown away, so it needn't be small.
      await captureViewport(tab, { optimizeForSpeed: true }).catch(() => {});
    });
  } finally {
    stopListening();
  }
}

/** Returns a PNG in base64. */
export function screenshotOf(tab: TabChannel): Promise<string> {
  return whileDrawing(tab, async () => {
    for (const capture of [captureViewport, captureClip, copyLastDrawn]) {
      const png = await capture(tab).catch(() => "");
      if (png) return png;
    }
    throw new Error(TAB_NOT_PICTURED);
  });
}

/** Parallel calls take turns: a tab refuses a second screencast. */
const whileDrawing = <Result>(tab: TabChannel, work: () => Promise<Result>) =>
  tab.drawings.run(async () => {
    // Nobody looks at these frames, so they are as cheap as can be.
    const frames = { format: "jpeg", quality: 1, maxWidth: 1, maxHeight: 1 } as const;
    await tab.send("Page.startScreencast", frames);
    try {
      return await work();
    } finally {
      // Posted, so that it also ends when a dialog has opened meanwhile.
      tab.post("Page.stopScreencast", {}, undefined);
    }
  });

async function captureViewport(tab: TabChannel, more = {}) {
  const params = { format: "png", ...more } as const;
  return (await tab.send("Page.captureScreenshot", params, undefined, CAPTURE_TIMEOUT_MS)).data;
}

async function captureClip(tab: TabChannel) {
  const metrics = await tab.send("Page.getLayoutMetrics", {}, undefined, CAPTURE_TIMEOUT_MS);
  const { pageX: x, pageY: y, clientWidth: width, clientHeight: height } = metrics.visualViewport;
  const clip = { x, y, width, height, scale: 1 };
  return captureViewport(tab, { captureBeyondViewport: true, clip });
}

async function copyLastDrawn({ page }: TabChannel) {
  const image = await within(page.capturePage(), CAPTURE_TIMEOUT_MS, "capturePage");
  return image.isEmpty() ? "" : image.toPNG().toString("base64");
}
