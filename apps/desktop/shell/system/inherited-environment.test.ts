/*
 * Mends small environments in place and checks the one variable that each case is about.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { mendInheritedEnvironment } from "./inherited-environment.ts";

test("programs started from the app on macOS write UTF-8, unless the member chose otherwise", () => {
  // An empty LANG counts as unset and gets the default. LC_ALL alone already names an encoding, so
  // LANG stays undefined there.
  for (const { platform, given, language } of [
    { platform: "darwin", given: { LANG: "" }, language: "en_US.UTF-8" },
    { platform: "darwin", given: { LANG: "de_DE.UTF-8" }, language: "de_DE.UTF-8" },
    { platform: "darwin", given: { LC_ALL: "C" }, language: undefined },
    { platform: "linux", given: {}, language: undefined },
  ] as const) {
    const env: Record<string, string | undefined> = { ...given };
    mendInheritedEnvironment(env, platform);
    assert.equal(env["LANG"], language);
  }
});

test("they trust a company's certificate as the app does, unless the member chose otherwise", () => {
  for (const { given, trusts } of [
    { given: {}, trusts: "1" },
    { given: { NODE_USE_SYSTEM_CA: "0" }, trusts: "0" },
  ]) {
    // A copy, since the call writes into the object it gets. A given "0" survives because only a
    // missing value is filled in.
    const env: Record<string, string | undefined> = { ...given };
    mendInheritedEnvironment(env, "win32");
    assert.equal(env["NODE_USE_SYSTEM_CA"], trusts);
  }
});
