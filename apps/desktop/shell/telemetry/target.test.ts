/*
 * Runs resolveTelemetryTarget over a table of partial facts, each laid over a configuration that
 * reports to prod, so a row shows what its change does. The result is flattened to the environment
 * and the address in one string, or stays null when nothing is sent. The last test passes switch
 * readers made with false and expects the configured address in place of the switched one.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { TELEMETRY_ORIGINS } from "@ombrelay/foundation/build/build-settings";
import { trustSwitchReaders } from "@ombrelay/foundation/build/trust-switches";
import { resolveTelemetryTarget } from "./target.ts";

const [prodApi] = TELEMETRY_ORIGINS.prod;
const [, stagingCloud] = TELEMETRY_ORIGINS.staging;
const PROD = `prod ${prodApi}`;
const switchTo = (address: string) => ({ env: { BRIVANE_TELEMETRY_URL: address } });

for (const [facts, expected] of [
  [{}, PROD],
  [{ tesselApiUrl: "", vantorBaseUrl: `${stagingCloud}/x` }, `staging ${stagingCloud}/api/vantor`],
  [{ tesselApiUrl: "https://other.example", vantorBaseUrl: stagingCloud }, null],
  [{ tesselApiUrl: "no address" }, null],
  [{ isPackaged: false }, null],
  [{ env: { OMBRELAY_DEV_MODE: "1" } }, null],
  [{ env: { OMBRELAY_USERDATA: "/elsewhere" } }, null],
  [
    { ...switchTo("http://127.0.0.2:9/relay"), isPackaged: false },
    "staging http://127.0.0.2:9/relay",
  ],
  [switchTo("https://other.example"), PROD],
  [switchTo("http://127.0.0.1.other.example"), PROD],
  [switchTo("http://ada@localhost"), PROD],
] as const) {
  test(`a test build with ${JSON.stringify(facts)} sends to ${expected}`, () => {
    const usual = { tesselApiUrl: `${prodApi}/v1`, env: {}, isPackaged: true };
    // The row is spread last, so its empty `tesselApiUrl` replaces the usual address instead of
    // falling back to it, and `vantorBaseUrl` gets its turn.
    const target = resolveTelemetryTarget({ ...usual, ...facts });
    assert.equal(target && `${target.environment} ${target.tesselApiUrl}`, expected);
  });
}

test("a release build ignores the address switch", () => {
  const facts = { ...switchTo("http://localhost:9"), tesselApiUrl: prodApi, isPackaged: true };
  assert.equal(resolveTelemetryTarget(facts, trustSwitchReaders(false))?.tesselApiUrl, prodApi);
});
