/*
 * Drives an event stream with a fake response whose `write` reports a full buffer. What is sent
 * meanwhile has to queue, and a "drain" event then releases the queue.
 */
import assert from "node:assert/strict";
import { EventEmitter } from "node:events";
import type { ServerResponse } from "node:http";
import { test } from "node:test";
import { openEventStream } from "./event-stream.ts";

test("a slow reader gets each part as it is now, and everything else in order", () => {
  const sent: string[] = [];
  let isFull = true;
  const response = Object.assign(new EventEmitter(), {
    writeHead() {},
    flushHeaders() {},
    write(text: string) {
      sent.push(text.slice("data: ".length).trim());
      // False means that the buffer is full, as with a real stream. The text itself is still
      // accepted, which is why "busy" arrives.
      return !isFull;
    },
  });
  const stream = openEventStream(response as unknown as ServerResponse);
  const part = (id: string, text: string) =>
    stream.send({ type: "message.part.updated", properties: { part: { id } } }, text);
  stream.send({ type: "session.status", properties: {} }, "busy");
  part("a", "a 1");
  part("b", "b 1");
  // Replaces "a 1" and moves to the end of the queue, behind "b 1".
  part("a", "a 2");
  stream.send({ type: "session.idle", properties: {} }, "idle");
  assert.deepEqual(sent, ["busy"]);

  isFull = false;
  response.emit("drain");
  assert.deepEqual(sent, ["busy", "b 1", "a 2", "idle"]);
  // Stops the heartbeat timer, which would otherwise keep the test process alive.
  response.emit("close");
});
