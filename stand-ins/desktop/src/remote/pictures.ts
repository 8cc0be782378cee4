// Streams the pictures of the pages that viewers show. Chromium sends one only when it has drawn.
import type { Protocol } from "devtools-protocol";
import { ignoreGone } from "../chromium/connection.ts";
import type { Page } from "../contents/page.ts";

type Stream = { format: string; data?: string; message?: Buffer; stop(): void };

/** From this density on, JPEG's faults are too small to see, and PNG is too slow. */
const DENSE = 1.5;

export function createPictures(onPicture: (pageId: number) => void) {
  const streams = new Map<Page, Stream>();

  const formatOf = (page: Page) =>
    page.transparent || page.pictureScale / page.zoom < DENSE ? "png" : "jpeg";

  function start(page: Page) {
    function onFrame({ data, sessionId }: Protocol.Page.ScreencastFrameEvent) {
      page.send("Page.screencastFrameAck", { sessionId }).catch(ignoreGone);
      if (data === stream.data) return;
      const message = Buffer.allocUnsafe(4 + Buffer.byteLength(data, "base64"));
      message.writeUInt32BE(page.id);
      message.write(data, 4, "base64");
      Object.assign(stream, { data, message });
      onPicture(page.id);
    }
    function cast() {
      const format = formatOf(page);
      stream.format = format;
      page.send("Page.stopScreencast").catch(ignoreGone);
      page.send("Page.startScreencast", { format, quality: 90 }).catch(ignoreGone);
    }
    const onResized = () => formatOf(page) === stream.format || cast();
    const stream: Stream = {
      format: "",
      stop() {
        page.events.off("Page.screencastFrame", onFrame);
        page.signals.off("committed", cast).off("resized", onResized);
        page.send("Page.stopScreencast").catch(ignoreGone);
        setViewed(page, false);
      },
    };
    streams.set(page, stream);
    setViewed(page, true);
    page.events.on("Page.screencastFrame", onFrame);
    // A cast that was asked for while the page was crashed or between documents has failed.
    page.signals.on("committed", cast).on("resized", onResized);
    cast();
  }

  return {
    /** Streams exactly these pages from now on. */
    show(pages: Page[]) {
      for (const [page, stream] of streams) {
        if (pages.includes(page)) continue;
        streams.delete(page);
        stream.stop();
      }
      for (const page of pages) if (!streams.has(page)) start(page);
    },
    /** The page's newest picture, as the message for a viewer. */
    latest: (pageId: number) => [...streams].find(([page]) => page.id === pageId)?.[1].message,
  };
}

function setViewed(page: Page, isViewed: boolean) {
  page.isViewed = isViewed;
  page.signals.emit("resized");
}
