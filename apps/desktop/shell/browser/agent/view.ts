// Finds out where the elements of a page and of its frames lie, for cutting a long snapshot.
import type { Protocol } from "devtools-protocol";
import type { SessionId, TabChannel } from "./channel.ts";
import { placeOf, type View } from "./cut-snapshot.ts";
import type { Line, UidRecord } from "./outline.ts";

type Snapshot = Protocol.DOMSnapshot.DocumentSnapshot;
/** From where to where a part of the page can be seen. */
type Sight = { top: number; bottom: number };
/** Where on the page a document is shown. */
type Frame = { x: number; y: number; sight: Sight };

const EVERYTHING: Sight = { top: -Infinity, bottom: Infinity };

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
    const [startX, startY] = [frame.x - scrollOffsetX / scale, frame.y - scrollOffsetY / scale];
    const boxes = new Map<number, number>();
    for (const [box, node] of layout.nodeIndex.entries()) {
      if (!boxes.has(node)) boxes.set(node, box);
    }
    /** What can be seen of each node's content, and of what is placed freely in it. */
    const sights: { content: Sight; placed: Sight }[] = [];
    const whole = { content: frame.sight, placed: frame.sight };
    for (const [node, backendNodeId] of (nodes.backendNodeId ?? []).entries()) {
      // A parent comes before its children.
      const around = sights[nodes.parentIndex?.[node] ?? -1] ?? whole;
      sights[node] = around;
      const box = boxes.get(node);
      if (box === undefined) continue;

      const [x = 0, y = 0, width = 0, height = 0] = layout.bounds[box]!.map((px) => px / scale);
      const [left, top, bottom] = [startX + x, startY + y, startY + y + height];
      const [overflow, position] = (layout.styles?.[box] ?? []).map((style) => strings[style]);
      const sight =
        position === "fixed" ? frame.sight : around[position === "absolute" ? "placed" : "content"];
      const place = placeOf({ backendNodeId, sessionId, name: "" });
      if (top < sight.bottom && bottom > sight.top) view.tops.set(place, top);

      const name = strings?.[nodes.nodeName?.[node] ?? -1] ?? "";
      const isFrame = /^I?FRAME$/.test(name);
      // The overflow of these belongs to the view. Without styles, nothing is taken for hidden.
      const isView = /^(#document|HTML|BODY)$/.test(name);
      const cuts = isFrame || (overflow && overflow !== "visible" && !isView);
      const isScrolled =
        left <= middle.x && middle.x < left + width && top <= middle.y && middle.y < bottom;
      const content =
        cuts && !isScrolled
          ? { top: Math.max(sight.top, top), bottom: Math.min(sight.bottom, bottom) }
          : sight;
      sights[node] = { content, placed: position === "static" ? around.placed : content };
      if (isFrame) frames.set(place, { x: left, y: top, sight: content });
    }
  }

  async function readSession(sessionId: SessionId, holder: UidRecord | undefined) {
    const params = { computedStyles: ["overflow-y", "position"] };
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
      frames.set(undefined, { x: left, y: view.top, sight: EVERYTHING });
    }
    /** By document. Each comes after the one that holds it. */
    const holders = [holder && placeOf(holder)];
    for (const [at, document] of documents.entries()) {
      const y = view.tops.get(holders[at]) ?? 0;
      const frame = frames.get(holders[at]) ?? { x: 0, y, sight: EVERYTHING };
      readDocument(document, strings, frame, sessionId);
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
