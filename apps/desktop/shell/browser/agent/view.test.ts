/*
 * Checks how viewOf converts screen pixels to page coordinates, and that an element far below the
 * visible part still gets a position when the snapshot has neither styles nor parents.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { viewOf } from "./view.ts";

test("without the styles and parents of a page's elements, none of them counts as out of sight", () => {
  const metrics = {
    cssContentSize: { height: 3000 },
    visualViewport: { pageX: 0, pageY: 0, clientWidth: 2000, clientHeight: 1600 },
  };
  // The scale is 6000 / 3000 = 2, so the scroll offset of 400 puts the top at 200, the 1600 high
  // viewport ends at 200 + 800, and the third box lies at 5000 / 2 = 2500.
  const layout = {
    documents: [
      {
        contentHeight: 6000,
        scrollOffsetY: 400,
        nodes: { backendNodeId: [1, 2, 3] },
        layout: {
          nodeIndex: [0, 1, 2],
          bounds: [
            [0, 0, 2000, 1600],
            [0, 0, 9, 9],
            [0, 5000, 9, 9],
          ],
        },
      },
    ],
  };
  const [page, measured] = [{ axNodes: [], layout, frames: new Map() }, metrics] as unknown as [
    ...Parameters<typeof viewOf>,
  ];
  assert.deepEqual(viewOf(page, measured), {
    top: 200,
    bottom: 1000,
    tops: new Map([1, 2, 3].map((id, at) => [id, [0, 0, 2500][at]])),
  });
});
