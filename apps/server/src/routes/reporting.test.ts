/*
 * Runs one server through a series of telemetry choices and checks that the effective level, the
 * stored choice and who set the level stay consistent.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { readStoredTelemetry } from "../core/state/app-rows.ts";
import { runServer } from "../testing/running-server.ts";

test("the member lowers how much the app reports, and never raises it", async (t) => {
  const { config, ask, stop } = await runServer(t, { artifactsPort: {} });
  const choose = async (choice: unknown) =>
    (await ask("PUT /app/telemetry", { as: "window", body: { choice } })).body;
  const usual = { level: "errors", ceiling: null, choice: null, setBy: "organisation" };
  assert.deepEqual((await ask("GET /app/telemetry")).body, usual);
  // The choice is kept, but the level stays at "errors", still set by the organisation.
  assert.deepEqual(await choose("performance"), { ...usual, choice: "performance" });

  const off = { ...usual, level: "off", choice: "off", setBy: "member" };
  assert.deepEqual(await choose("off"), off);
  // JSON drops an undefined field, so the first case is a missing choice, which must not pass for
  // null.
  for (const choice of [undefined, "all"]) {
    assert.partialDeepStrictEqual(await choose(choice), {
      code: "invalid_payload",
      message: 'choice must be "off", "errors", "performance", or null to follow the organisation',
    });
  }
  assert.deepEqual((await ask("GET /app/telemetry")).body, off);
  await stop();
  assert.equal((await readStoredTelemetry(config)).choice, "off");
});
