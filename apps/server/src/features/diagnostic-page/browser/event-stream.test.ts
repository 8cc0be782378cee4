/*
 * Feeds one stream to a new reader in two pieces, cut at each possible place, and expects the same
 * events every time.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { createEventReader } from "./event-stream.ts";

test("events are read the same wherever the stream is cut", () => {
  // The last event lacks its blank line, so it stays in the reader. A blank summary is passed over
  // for the status, trimmed to "all done".
  const stream = [
    ": only a sign of life\r\n\r\n",
    'event: x\r\ndata: {"type": "run.finished",\r\ndata: "summary": " ", "status": " all done "}\r\n\r\n',
    "data: no JSON\n\n",
    'data:{"payload": {"type": "message.part.updated"}}\r\r',
    "data: null\n\n",
    'data: {"type": "still on its way"}\n',
  ].join("");
  const events = [
    { type: "run.finished", summary: "all done" },
    { type: "message.part.updated", summary: undefined },
    { type: "event", summary: undefined },
  ];
  for (let cut = 0; cut <= stream.length; cut++) {
    const read = createEventReader();
    const found = [stream.slice(0, cut), stream.slice(cut)].flatMap(read);
    assert.deepEqual(found, events, `cut after ${JSON.stringify(stream.slice(0, cut).slice(-20))}`);
  }
});
