// The connection to one open viewer. It gets the next picture of a page only once it has drawn the
// last, so a slow viewer skips pictures instead of falling behind.
import type { WebSocket } from "ws";
import type { ToViewer, ViewerScreen } from "./messages.ts";

export type ViewerLink = ReturnType<typeof createViewerLink>;

export function createViewerLink(
  socket: WebSocket,
  latest: (pageId: number) => Buffer | undefined,
) {
  const sent = new WeakSet<Buffer>();
  const drawing = new Set<number>();
  let lastState = "";

  function offerPicture(pageId: number) {
    const message = latest(pageId);
    if (!message || sent.has(message) || drawing.has(pageId)) return;
    sent.add(message);
    drawing.add(pageId);
    socket.send(message);
  }

  return {
    screen: undefined as ViewerScreen | undefined,
    offerPicture,
    drawn(pageId: number) {
      drawing.delete(pageId);
      offerPicture(pageId);
    },
    send(message: ToViewer) {
      const text = JSON.stringify(message);
      if (text === lastState) return;
      if (message.kind === "state") lastState = text;
      socket.send(text);
    },
  };
}
