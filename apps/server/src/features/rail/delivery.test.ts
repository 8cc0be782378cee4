/*
 * Walks one delivery through replaced, failed, repeated and stale attempts, then checks how
 * registration posts are counted. Each test builds a store of its own, so nothing carries over
 * between them, and everything is read back through `snapshot`.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { createDeliveryStore } from "./delivery.ts";
import { defaultDesiredMetadata } from "./desired/metadata.ts";
import { statusFailure } from "./health/status-failures.ts";

test("late steps of a replaced attempt are ignored, and a reload forgets what was applied", () => {
  const delivery = createDeliveryStore()("ws_1", "/site");
  const stateOf = (revision: string) => {
    const { state, appliedRevision } = delivery.snapshot(revision);
    return [state, appliedRevision];
  };
  const metadata = defaultDesiredMetadata(null);
  delivery.markDesired("old", metadata);
  delivery.markDesired("new", metadata);
  // "new" has already replaced "old", so this late step is dropped and "new" stays pending with
  // nothing applied.
  delivery.markReady("old");
  assert.deepEqual(stateOf("new"), ["pending", null]);
  delivery.markReady("new");
  delivery.markFailed("new", statusFailure(undefined));
  assert.deepEqual(stateOf("new"), ["failed", "new"]);
  // The failure left the applied revision in place, so wanting the same revision again goes
  // straight back to ready.
  delivery.markDesired("new", metadata);
  assert.deepEqual(stateOf("new"), ["ready", "new"]);
  delivery.markWorkspaceStale();
  assert.deepEqual(stateOf("new"), ["stale", null]);
});

test("posts are counted for a workspace, and the last 20 are kept", () => {
  const deliveryOf = createDeliveryStore();
  // Post 0 is refused and posts 1 to 20 are accepted, so the refused one is the one that falls out
  // of the last 20.
  for (let post = 0; post < 21; post += 1)
    deliveryOf("ws_1", "/a").recordRegistrationPost(post > 0);
  // Read through another folder than the posts were made for, since the count belongs to the
  // workspace alone.
  const { posts, accepted, recent } = deliveryOf("ws_1", "/b").snapshot(null).registrations;
  assert.deepEqual([posts, accepted], [21, 20]);
  assert.deepEqual(
    recent.map((post) => post.accepted),
    Array(20).fill(true),
  );
});
