import assert from "node:assert/strict";
import { test } from "node:test";
import type { TabChannel } from "./channel.ts";
import { viewOf } from "./view.ts";

test("without the styles and parents of a page's elements, none of them counts as out of sight", async () => {
  const answers: Record<string, unknown> = {
    "Page.getLayoutMetrics": {
      cssContentSize: { height: 3000 },
      visualViewport: { pageX: 0, pageY: 0, clientWidth: 2000, clientHeight: 1600 },
    },
    "DOMSnapshot.captureSnapshot": {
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
    },
  };
  const tab = { send: async (method: string) => answers[method] } as unknown as TabChannel;
  assert.deepEqual(await viewOf(tab, [{ uid: 1, name: "", depth: 0, text: "" }]), {
    top: 200,
    bottom: 1000,
    tops: new Map([1, 2, 3].map((id, at) => [id, [0, 0, 2500][at]])),
  });
});
