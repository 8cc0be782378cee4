// Finds out where the elements of a page and of its frames lie, for cutting a long snapshot.
import type { Protocol } from "devtools-protocol";
import type { SessionId, TabChannel } from "./channel.ts";
import { placeOf, type View } from "./cut-snapshot.ts";
import type { Line, UidRecord } from "./outline.ts";

type Snapshot = Protocol.DOMSnapshot.DocumentSnapshot;
/** From where to where a part of the page can be seen or scrolled to. */
type Sight = { top: number; bottom: number };
/** Where on the page a document is shown. */
type Frame = { x: number; y: number; sight: Sight };

/** Everything is measured from the corner of the page. */
export async function viewOf(tab: TabChannel, lines: Line[]): Promise<View> {
  const { cssContentSize, visualViewport } = await tab.send("Page.getLayoutMetrics", {});
  const view: View = { top: 0, bottom: 0, tops: new Map() };
  /** The snapshot measures in the screen's pixels. */
  let scale = 1;
  /** What lies there is scrolled by web_act. */
  let middle = { x: 0, y: 0 };
  /** By the element that holds the document. The page's own has none. */
  const frames = new Map<ReturnType<typeof placeOf>, Frame>();

  function readDocument(document: Snapshot, strings: string[], frame: Frame, sessionId: SessionId) {
    const { nodes, layout, scrollOffsetX = 0, scrollOffsetY = 0 } = document;
    const boxes = new Map(layout.nodeIndex.map((node, box) => [node, box] as const).reverse());
    /** Where each node's content can be seen. A parent comes before its children. */
    const sights: Sight[] = [];
    for (const [node, backendNodeId] of (nodes.backendNodeId ?? []).entries()) {
      const sight = sights[nodes.parentIndex?.[node] ?? -1] ?? frame.sight;
      sights[node] = sight;
      const box = boxes.get(node);
      if (box === undefined) continue;
      const [x = 0, y = 0, width = 0, height = 0] = layout.bounds[box]!.map((px) => px / scale);
      const left = frame.x + x - scrollOffsetX / scale;
      const top = frame.y + y - scrollOffsetY / scale;
      const bottom = top + height;
      const place = placeOf({ backendNodeId, sessionId, name: "" });
      if (top < sight.bottom && bottom > sight.top) view.tops.set(place, top);

      const name = strings?.[nodes.nodeName?.[node] ?? -1] ?? "";
      const overflow = strings?.[layout.styles?.[box]?.[0] ?? -1] ?? "visible";
      const isFrame = /^I?FRAME$/.test(name);
      const isScrolled =
        left <= middle.x && middle.x < left + width && top <= middle.y && middle.y < bottom;
      // The overflow of the page's own elements belongs to the view.
      const cuts = isFrame || (overflow !== "visible" && !/^(#document|HTML|BODY)$/.test(name));
      if (cuts && !isScrolled)
        sights[node] = { top: Math.max(sight.top, top), bottom: Math.min(sight.bottom, bottom) };
      if (isFrame) frames.set(place, { x: left, y: top, sight: sights[node]! });
    }
  }

  async function readSession(sessionId: SessionId, holder: UidRecord | undefined) {
    const params = { computedStyles: ["overflow-y"] };
    const snapshot = await tab.send("DOMSnapshot.captureSnapshot", params, sessionId);
    const { documents, strings } = snapshot;
    const [first] = documents;
    if (!holder && first) {
      const ratio = (first.contentHeight ?? 0) / cssContentSize.height;
      scale = Number.isFinite(ratio) && ratio > 0 ? ratio : 1;
      view.top = (first.scrollOffsetY ?? 0) / scale;
      const [width, height] = [visualViewport.clientWidth, visualViewport.clientHeight];
      const left = (first.scrollOffsetX ?? 0) / scale;
      view.bottom = view.top + height / scale;
      middle = { x: left + width / scale / 2, y: (view.top + view.bottom) / 2 };
      frames.set(undefined, { x: left, y: view.top, sight: { top: -Infinity, bottom: Infinity } });
    }
    /** By document. Each comes after the one that holds it. */
    const holders = [holder && placeOf(holder)];
    for (const [at, document] of documents.entries()) {
      const frame = frames.get(holders[at]);
      if (frame) readDocument(document, strings, frame, sessionId);
      const { index = [], value = [] } = document.nodes.contentDocumentIndex ?? {};
      for (const [order, inner] of value.entries()) {
        const backendNodeId = document.nodes.backendNodeId?.[index[order] ?? -1];
        holders[inner] = placeOf({ backendNodeId, sessionId, name: "" });
      }
    }
  }

  const sessions = new Map<SessionId, UidRecord | undefined>();
  for (const { sessionId, holder } of lines) {
    if (!sessions.has(sessionId)) sessions.set(sessionId, holder);
  }
  // One after another, since a frame's place depends on the page around it.
  for (const [sessionId, holder] of sessions) await readSession(sessionId, holder);
  return view;
}
