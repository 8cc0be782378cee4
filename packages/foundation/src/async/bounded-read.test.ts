/*
 * Checks both sides of the limit: beyond it the read fails and the source is cancelled, and within
 * it status, headers and body come through unchanged.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { BodyTooLargeError, withBoundedBody } from "./bounded-read.ts";

test("an endless body ends the read and the transfer, and a short one arrives as it is", async () => {
  const ended = Promise.withResolvers<unknown>();
  const endless = new ReadableStream({
    // Each pull gives 60 bytes, so the second brings the total to 120 and passes the limit of 100.
    pull: (controller) => controller.enqueue(new Uint8Array(60)),
    cancel: ended.resolve,
  });
  await assert.rejects(withBoundedBody(new Response(endless), 100).text(), BodyTooLargeError);
  await ended.promise;

  const refusal = new Response("[1]", { status: 404, headers: { "x-request-id": "one" } });
  // The body is exactly 3 bytes long: reaching the limit is still allowed.
  const bounded = withBoundedBody(refusal, 3);
  assert.deepEqual([bounded.status, bounded.headers.get("x-request-id")], [404, "one"]);
  assert.deepEqual(await bounded.json(), [1]);
});
