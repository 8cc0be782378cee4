// Finds out where the elements of a page and of its frames lie, for cutting a long snapshot.
import type { SessionId, TabChannel } from "./channel.ts";
import { placeOf, type View } from "./cut-snapshot.ts";
import type { Line, UidRecord } from "./outline.ts";

/** Everything is measured from the top of the page. */
export async function viewOf(tab: TabChannel, lines: Line[]): Promise<View> {
  const { cssContentSize } = await tab.send("Page.getLayoutMetrics", {});
  const view: View = { top: 0, tops: new Map() };
  /** The snapshot measures in the screen's pixels. */
  let scale = 1;

  const topOf = (holder: UidRecord) => view.tops.get(placeOf(holder)) ?? 0;

  async function readSession(sessionId: SessionId, holder: UidRecord | undefined) {
    const params = { computedStyles: [] };
    const { documents } = await tab.send("DOMSnapshot.captureSnapshot", params, sessionId);
    const scrolled = (at: number) => (documents[at]?.scrollOffsetY ?? 0) / scale;
    if (!holder) {
      const ratio = (documents[0]?.contentHeight ?? 0) / cssContentSize.height;
      scale = Number.isFinite(ratio) && ratio > 0 ? ratio : 1;
      view.top = scrolled(0);
    }
    /** By document. Each comes after the one that holds it. */
    const starts = [holder ? topOf(holder) - scrolled(0) : 0];
    for (const [at, { nodes, layout }] of documents.entries()) {
      const nodeAt = (index = -1) => {
        const backendNodeId = nodes.backendNodeId?.[index];
        return { backendNodeId, sessionId, name: "" };
      };
      for (const [box, index] of layout.nodeIndex.entries()) {
        const [place, top] = [placeOf(nodeAt(index)), layout.bounds[box]?.[1]];
        if (top === undefined || view.tops.has(place)) continue;
        view.tops.set(place, (starts[at] ?? 0) + top / scale);
      }
      const { index: holders = [], value: held = [] } = nodes.contentDocumentIndex ?? {};
      for (const [order, inner] of held.entries()) {
        starts[inner] = topOf(nodeAt(holders[order])) - scrolled(inner);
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
