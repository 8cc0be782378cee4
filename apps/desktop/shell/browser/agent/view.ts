// Finds out where the elements of a page and of its frames lie, for cutting a long snapshot.
import type { Protocol } from "devtools-protocol";
import type { SessionId } from "./channel.ts";
import { placeOf, type View } from "./cut-snapshot.ts";
import type { Frame } from "./outline.ts";

type Layout = Protocol.DOMSnapshot.CaptureSnapshotResponse;
/** From where to where a part of the page can be seen or scrolled to. */
type Sight = { top: number; bottom: number };
/** Where on the page a document is shown. */
type Area = { x: number; y: number; sight: Sight };

const ANYWHERE: Sight = { top: -Infinity, bottom: Infinity };

/** Everything is measured from the corner of the page. Undefined where the debugger didn't tell it. */
export function viewOf(
  page: Frame,
  metrics: Protocol.Page.GetLayoutMetricsResponse | undefined,
): View | undefined {
  const own = page.layout?.documents[0];
  if (!own || !metrics) return undefined;
  const { visualViewport } = metrics;
  const { contentHeight = 0, scrollOffsetX = 0, scrollOffsetY = 0 } = own;
  const ratio = contentHeight / metrics.cssContentSize.height;
  /** The layout is measured in the screen's pixels. */
  const scale = Number.isFinite(ratio) && ratio > 0 ? ratio : 1;
  const [x, y] = [scrollOffsetX / scale, scrollOffsetY / scale];
  const [width, height] = [visualViewport.clientWidth / scale, visualViewport.clientHeight / scale];
  /** What lies there is scrolled by web_act. */
  const middle = { x: x + width / 2, y: y + height / 2 };
  const tops: View["tops"] = new Map();
  /** By the element that embeds a frame. */
  const areas = new Map<ReturnType<typeof placeOf>, Area>();

  function readDocument(at: number, session: Layout, sessionId: SessionId, area: Area) {
    const { documents, strings } = session;
    const { nodes, layout, scrollOffsetX = 0, scrollOffsetY = 0 } = documents[at]!;
    const boxes = new Map(layout.nodeIndex.map((node, box) => [node, box] as const).reverse());
    const { index = [], value = [] } = nodes.contentDocumentIndex ?? {};
    const [startX, startY] = [area.x - scrollOffsetX / scale, area.y - scrollOffsetY / scale];
    // Many pages hide links for screen readers above their top.
    const whole = { ...area.sight, top: Math.max(area.sight.top, startY) };
    /** Where each node's content can be seen. A parent comes before its children. */
    const sights: Sight[] = [];
    let rootOverflow = "visible";
    for (const [node, backendNodeId] of (nodes.backendNodeId ?? []).entries()) {
      const sight = sights[nodes.parentIndex?.[node] ?? -1] ?? whole;
      sights[node] = sight;
      const box = boxes.get(node);
      if (box === undefined) continue;
      const [x = 0, y = 0, width = 0, height = 0] = layout.bounds[box]!.map((px) => px / scale);
      const [left, top, bottom] = [startX + x, startY + y, startY + y + height];
      const place = placeOf({ backendNodeId, sessionId, name: "" });
      if (top < sight.bottom && bottom > sight.top) tops.set(place, top);

      const name = strings?.[nodes.nodeName?.[node] ?? -1] ?? "";
      const overflow = strings?.[layout.styles?.[box]?.[0] ?? -1] ?? "visible";
      const isFrame = /^I?FRAME$/.test(name);
      // The root's overflow belongs to the view, and the body's where the root has none.
      const isView = name === "HTML" || (name === "BODY" && rootOverflow === "visible");
      if (name === "HTML") rootOverflow = overflow;
      const isInMiddle =
        left <= middle.x && middle.x < left + width && top <= middle.y && middle.y < bottom;
      if (isFrame || (overflow !== "visible" && !isView)) {
        if (!isInMiddle)
          sights[node] = { top: Math.max(sight.top, top), bottom: Math.min(sight.bottom, bottom) };
        else if (overflow !== "hidden") sights[node] = ANYWHERE;
      }
      if (!isFrame) continue;
      const inner = { x: left, y: top, sight: sights[node] };
      areas.set(place, inner);
      const document = value[index.indexOf(node)];
      if (document !== undefined) readDocument(document, session, sessionId, inner);
    }
  }

  function readFrame({ layout, sessionId, frames }: Frame, area: Area | undefined) {
    if (layout && area) readDocument(0, layout, sessionId, area);
    for (const [{ backendDOMNodeId: backendNodeId }, frame] of frames) {
      readFrame(frame, areas.get(placeOf({ backendNodeId, sessionId, name: "" })));
    }
  }
  readFrame(page, { x, y, sight: ANYWHERE });
  return { top: y, bottom: y + height, tops };
}
