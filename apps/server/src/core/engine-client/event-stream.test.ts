/*
 * Feeds a stream to the splitter in pieces of a fixed number of bytes and compares the event data
 * that comes out, which must not depend on the piece size.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { createEventSplitter } from "./event-stream.ts";

const read = (stream: string, pieceBytes: number, longest?: number) => {
  const events: string[] = [];
  const take = createEventSplitter((data) => events.push(data), { longest });
  const bytes = Buffer.from(stream);
  for (let at = 0; at < bytes.length; at += pieceBytes) take(bytes.subarray(at, at + pieceBytes));
  return events;
};

test("Events are read alike however their bytes arrive", () => {
  const stream =
    ': hello\n\nevent: x\ndata: {"é":"日本"}\n\ndata:1\r\ndata: 2\r\n\r\nid: 3\n\ndata: unfinished';
  // Single bytes split "é" and "日本", which take two and three bytes a character in UTF-8.
  for (const pieceBytes of [1, 2, 3, 7, 1000]) {
    assert.deepEqual(read(stream, pieceBytes), ['{"é":"日本"}', "1\n2"]);
  }
});

test("An event that is too long is left out, and the next one is read", () => {
  const stream = `data: ${"a".repeat(200)}\ndata: more\n\ndata: next\n\n`;
  for (const pieceBytes of [1, 50, 1000]) {
    assert.deepEqual(read(stream, pieceBytes, 100), ["next"]);
  }
});
