/*
 * Checks that a listener runs inside the call that changes the port and already reads the new
 * value there.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { getArtifactsPort, onArtifactsPortChange, setArtifactsPort } from "./artifacts-port.ts";

test("what was granted under a port is dropped in the step that changes it", () => {
  const port = { memberKey: "K" } as NonNullable<ReturnType<typeof getArtifactsPort>>;
  const seen: unknown[] = [];
  const stop = onArtifactsPortChange(() => seen.push(getArtifactsPort()));
  setArtifactsPort(port);
  setArtifactsPort(null);
  stop();
  // A listener still registered would add two more entries to `seen`.
  setArtifactsPort(port);
  setArtifactsPort(null);
  assert.deepEqual(seen, [port, null]);
});
