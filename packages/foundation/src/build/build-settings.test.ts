/*
 * Compares the two sources of settings: values baked into a build, and the environment read by a
 * run from sources. The second test covers the values at which baking stops.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { importBuilt } from "../testing/import-built.ts";
import { settingsToBake } from "./bake-build-settings.ts";
import type * as Settings from "./build-settings.ts";

test("a shipped build keeps the builder's values, whatever the member's environment says", async (t) => {
  // Set before either import, because the settings are read once, while the module loads.
  process.env["BRIVANE_UPSTREAM_BASE"] = "https://elsewhere.example/v1";
  t.after(() => delete process.env["BRIVANE_UPSTREAM_BASE"]);
  const built = await importBuilt<typeof Settings>("build/build-settings.ts", {
    BRIVANE_UPSTREAM_BASE: "https://models.example/v1/",
    DESKTOP_APP_IDENTITY: "beta",
    DESKTOP_UPDATE_FEED_BASE: "https://feed.example",
  });
  assert.equal(built.BRIVANE_UPSTREAM_BASE, "https://models.example/v1");
  assert.equal(built.BUILD_UPDATE_FEED_STABLE, "https://feed.example/beta");
  assert.equal(built.BUILD_IS_TEST_BUILD, false);

  // The query makes this a different module address. The copy already loaded through the bake
  // import would otherwise be reused, with settings read before the variable was set.
  const sources = `${import.meta.resolve("./build-settings.ts")}?read-again`;
  const fromSources: typeof Settings = await import(sources);
  assert.equal(fromSources.BRIVANE_UPSTREAM_BASE, "https://elsewhere.example/v1");
  assert.equal(fromSources.BUILD_IS_TEST_BUILD, true);
});

test("a build stops at a value that can't be meant", () => {
  assert.throws(() => settingsToBake({ DESKTOP_VANTOR_BASE_URL: " http://cloud.example " }), {
    message:
      'DESKTOP_VANTOR_BASE_URL must be an https:// URL (http:// is allowed only for localhost): received "http://cloud.example"',
  });
  assert.throws(() => settingsToBake({ DESKTOP_TESSEL_API_URL: "https://t.example" }), /together/);
  assert.throws(() => settingsToBake({ DESKTOP_APP_IDENTITY: "alpha" }), /must be one of/);
  // Plain http passes for a loopback address. Only the slash goes: the port stays, though URL
  // parsing would drop 80 as http's default.
  const local = settingsToBake({ DESKTOP_VANTOR_BASE_URL: "http://127.0.0.1:80/" });
  assert.equal(local.vantorBaseUrl, "http://127.0.0.1:80");
});
