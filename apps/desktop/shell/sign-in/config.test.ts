/*
 * Checks how the environment and the kind of build decide the sign-in settings, and which issuer a
 * build accepts.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { settingsToBake } from "@ombrelay/foundation/build/bake-build-settings";
import { resolveBrivaneAuthConfig } from "./config.ts";

test("a packaged build without a client id has no sign-in, and never moves its listener", () => {
  const env = { BRIVANE_OIDC_CALLBACK_PORT: "5000" };
  // With `packaged` left at its default of true, the 5000 from the environment is ignored.
  assert.partialDeepStrictEqual(resolveBrivaneAuthConfig(env), { enabled: false, callbackPort: 0 });
  // Unpackaged, the client id is trimmed and the listener moves to 5000, while the redirect
  // address keeps its port.
  assert.partialDeepStrictEqual(
    resolveBrivaneAuthConfig({ ...env, BRIVANE_OIDC_CLIENT_ID: " dev " }, false),
    { enabled: true, clientId: "dev", callbackPort: 5000, redirectPort: 47813 },
  );
});

test("a build takes only a secure issuer, and writes it with its trailing slash", () => {
  const issuerOf = (BRIVANE_OIDC_ISSUER: string) =>
    settingsToBake({ BRIVANE_OIDC_ISSUER }).oidcIssuer;
  assert.equal(issuerOf("https://id.example"), "https://id.example/");
  assert.throws(() => issuerOf("http://id.example/"), /must be an https/);
});
