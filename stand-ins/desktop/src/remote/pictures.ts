// Streams the pictures of the pages that viewers show. Chromium sends one only when it has drawn.
import type { Protocol } from "devtools-protocol";
import { ignoreGone } from "../chromium/connection.ts";
import type { Page } from "../contents/page.ts";

/** From this density on, JPEG's faults are too small to see, and PNG is too slow. */
const DENSE = 1.5;
const SETTLE_MS = 200;

export function createPictures(onPicture: (pageId: number) => void) {
  const streams = new Map<number, ReturnType<typeof startStream>>();
  return {
    /** Streams exactly these pages from now on. */
    show(pages: Page[]) {
      for (const [pageId, stream] of streams) {
        if (pages.some(({ id }) => id === pageId)) continue;
        streams.delete(pageId);
        stream.stop();
      }
      for (const page of pages) {
        if (!streams.has(page.id)) streams.set(page.id, startStream(page, onPicture));
      }
    },
    /** The page's newest picture, as the message for a viewer. */
    latest: (pageId: number) => streams.get(pageId)?.latest(),
  };
}

function startStream(page: Page, onPicture: (pageId: number) => void) {
  let latest: { data: string; message: Buffer } | undefined;
  let settling: NodeJS.Timeout | undefined;
  let isStopped = false;

  /**
   * Chromium drops pictures while it is behind, even the last of a burst, and some around a resize or
   * a navigation. A new start always brings the current one, so there is one after every change.
   */
  function castWhenSettled() {
    clearTimeout(settling);
    if (!isStopped) settling = setTimeout(cast, SETTLE_MS);
  }

  function cast() {
    // A crashed page takes no commands; its next document starts the stream again.
    if (page.trouble === "crashed") return;
    const format = page.transparent || page.pictureScale / page.zoom < DENSE ? "png" : "jpeg";
    page.send("Page.stopScreencast").catch(ignoreGone);
    // This fails while the page is between two documents.
    page.send("Page.startScreencast", { format, quality: 90 }).catch(castWhenSettled);
  }

  function onFrame({ data, sessionId }: Protocol.Page.ScreencastFrameEvent) {
    page.send("Page.screencastFrameAck", { sessionId }).catch(ignoreGone);
    if (data === latest?.data) return;
    const message = Buffer.allocUnsafe(4 + Buffer.byteLength(data, "base64"));
    message.writeUInt32BE(page.id);
    message.write(data, 4, "base64");
    latest = { data, message };
    onPicture(page.id);
    castWhenSettled();
  }

  function setViewed(isViewed: boolean) {
    page.isViewed = isViewed;
    page.signals.emit("resized");
  }

  setViewed(true);
  page.events.on("Page.screencastFrame", onFrame);
  page.signals.on("committed", castWhenSettled).on("resized", castWhenSettled);
  cast();

  return {
    latest: () => latest?.message,
    stop() {
      isStopped = true;
      clearTimeout(settling);
      page.events.off("Page.screencastFrame", onFrame);
      page.signals.off("committed", castWhenSettled).off("resized", castWhenSettled);
      page.send("Page.stopScreencast").catch(ignoreGone);
      setViewed(false);
    },
  };
}
