/*
 * Checks both halves of the protection: the scrub that deletes variables from the environment, and
 * the readers that ignore them in a release build. The scrub is tried on this process's own
 * environment, first as a test build and then through the module that runs it on import. The
 * readers get an environment object of their own.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { importBuilt } from "../testing/import-built.ts";
import { scrubTrustSwitches, trustSwitch, trustSwitchReaders } from "./trust-switches.ts";

test("a release build removes the trust switches before anything reads them", async (t) => {
  const given = {
    OMBRELAY_DEV_MODE: "1",
    OMBRELAY_TOKEN: "t",
    BRIVANE_TESSEL_API_URL: "https://t.example",
    OPENCODE_CONFIG: "/c",
    OPENCODE_CONFIG_CONTENT: "{}",
    opencode_config: "/c",
    OPENCODE_DB: "/db",
    opencode_db: "/db",
    OMBRELAY_MACHINE_ROOT: "/m",
  };
  // The test build's scrub keeps all of these, so a failure before the import would leave them set
  // for the tests that follow.
  t.after(() => {
    for (const name of Object.keys(given)) delete process.env[name];
  });
  // Keeps the order of `given`, which the comparisons below depend on.
  const left = () => Object.keys(given).filter((name) => name in process.env);

  Object.assign(process.env, given);
  scrubTrustSwitches();
  assert.deepEqual(left(), Object.keys(given), "a test build keeps them");
  // Importing the module is what runs the scrub. The lower-case `opencode_config` goes too,
  // because names are compared in upper case, and for the same reason `opencode_db` stays.
  await importBuilt("build/scrub-trust-switches.ts", {});
  const kept = ["OPENCODE_DB", "opencode_db", "OMBRELAY_MACHINE_ROOT"];
  assert.deepEqual(left(), kept);
});

test("a release build's readers answer as if nothing were set", () => {
  const env = {
    OMBRELAY_DEV_MODE: "1",
    OMBRELAY_START_URL: "https://page.example",
    OMBRELAY_EXTRA_LAUNCH_ARGS: "--a",
    BRIVANE_OIDC_CALLBACK_PORT: "81",
    OMBRELAY_REMOTE_DEBUG_PORT: "82",
  };
  const answersOf = ({ devMode, startUrl, ...others }: typeof trustSwitch) => [
    devMode(env),
    startUrl(env),
    others.extraLaunchArgs(env),
    others.oidcCallbackPort(env),
    others.remoteDebugPort(env),
  ];
  assert.deepEqual(answersOf(trustSwitchReaders(true)), [
    true,
    "https://page.example",
    "--a",
    81,
    82,
  ]);
  // Each reader still runs, but on undefined, so every switch has its own kind of empty answer.
  // Strict deep equality takes NaN as equal to NaN.
  assert.deepEqual(answersOf(trustSwitchReaders(false)), [false, undefined, "", 0, Number.NaN]);
});

test("a test build reads each switch in its own way", () => {
  for (const value of ["true", " 1"]) {
    // Development mode needs exactly "1", without even a space around it.
    assert.equal(trustSwitch.devMode({ OMBRELAY_DEV_MODE: value }), false);
  }
  assert.equal(trustSwitch.forceSignin({ OMBRELAY_FORCE_SIGNIN: " Yes " }), true);
  assert.equal(trustSwitch.oidcCallbackPort({ BRIVANE_OIDC_CALLBACK_PORT: "port" }), 0);
  assert.equal(trustSwitch.engineHarness({ OMBRELAY_ENGINE_HARNESS: "0" }), false);
  assert.equal(trustSwitch.engineHarness({ OMBRELAY_ENGINE_HARNESS: "yes" }), undefined);
  const older = { OMBRELAY_LEGACY_START_URL: " https://old.example " };
  // A blank address is trimmed to undefined, so the older name is asked.
  assert.equal(trustSwitch.startUrl({ ...older, OMBRELAY_START_URL: " " }), "https://old.example");
  assert.equal(trustSwitch.startUrl({ ...older, OMBRELAY_START_URL: "https://a" }), "https://a");
});
