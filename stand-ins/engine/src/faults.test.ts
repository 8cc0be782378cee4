/*
 * Checks the path of a fault from its text form to the responses of a real engine. `readFaults`
 * parses the list, the engine hands the result to its HTTP server, and the statuses seen by a
 * client show which calls were hit.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { createEngine } from "./engine.ts";
import { readFaults } from "./faults.ts";
import { createTestPlace, credentials } from "./fixture-engine.ts";
import { createOwnClient } from "./http/own-client.ts";

test("a fault meets the calls it is meant for, and one of the cloud's own stops nothing", async (t) => {
  const { faults, unknown } = readFaults("cut=3, status=500, only=/path, times=1");
  assert.deepEqual(unknown, ["cut=3"]);
  const { directory, environment } = await createTestPlace(t, () => ({ text: "" }));
  const engine = createEngine({ environment, workingFolder: directory, credentials, faults });
  const client = createOwnClient(await engine.listen(0, "127.0.0.1"), credentials, directory);
  t.after(engine.stop);
  const statuses: (number | undefined)[] = [];
  // "/config" doesn't begin with "/path", so it leaves the single fault unused. The first "/path"
  // uses it up and gets 500, and the second is answered normally.
  for (const path of ["/config", "/path", "/path"]) {
    statuses.push((await client.call("GET", path)).response?.status);
  }
  assert.deepEqual(statuses, [200, 500, 200]);
});
