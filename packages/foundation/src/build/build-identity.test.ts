/*
 * Checks the rules that keep the two editions apart, from the key that selects one to the links,
 * feeds and labels derived from it. The identities are resolved once and shared by the tests,
 * which is possible because they are deeply frozen.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import {
  appLabel,
  IDENTITIES,
  isAppLink,
  resolveIdentity,
  updateFeedUrl,
} from "./build-identity.ts";

const normal = resolveIdentity("normal");
const beta = resolveIdentity(" beta ");

test("a key names its edition, none names the normal app, and an unknown one fails", () => {
  for (const key of ["", "  ", undefined, 7]) assert.equal(resolveIdentity(key).key, "normal");
  assert.equal(beta.devScheme, "brivane-work-beta-dev");
  assert.equal(beta.telemetryServices.server, "brivane-plenvo-beta-server");
  assert.throws(() => resolveIdentity("Beta"), {
    message: 'DESKTOP_APP_IDENTITY must be one of normal, beta (got "Beta")',
  });
  // Every plain object inherits this name, so a direct lookup would find something;
  // resolveIdentity searches own entries only.
  assert.throws(() => resolveIdentity("constructor"));
});

test("the editions share nothing that would let one replace the other", () => {
  // Both editions are packaged in the same Linux formats, so this field may be equal.
  const { linuxTargets: _, ...names } = IDENTITIES.normal;
  for (const [field, value] of Object.entries(names)) {
    assert.notDeepEqual(IDENTITIES.beta[field as keyof typeof names], value, field);
  }
});

test("an edition takes its own links, in a development run too, and no other's", () => {
  assert.ok(isAppLink("brivane-work://open", normal));
  assert.ok(isAppLink("brivane-work-dev://open", normal));
  // The scheme must be followed by "://" and start the text, so the beta link doesn't pass as a
  // longer form of the normal one.
  for (const other of [
    "brivane-work-beta://open",
    "brivane-work:open",
    " brivane-work://open",
    1,
  ]) {
    assert.ok(!isAppLink(other, normal), String(other));
  }
});

test("each edition has its own update feed, and none without a base", () => {
  assert.equal(updateFeedUrl(normal, " https://feed.example// "), "https://feed.example");
  // The slashes go before the folder is added, otherwise this would end in "//beta".
  assert.equal(updateFeedUrl(beta, "https://feed.example//"), "https://feed.example/beta");
  assert.equal(updateFeedUrl(beta, " "), "");
});

// Labels are empty for a system outside the map, and for versions without three numbers, with a
// prefix, with a suffix starting with a dot, or with a "+" part.
for (const { version, platform, label } of [
  { version: "1.2.3", platform: "darwin", label: "normal/1.2.3 darwin" },
  { version: "1.2.3-beta.1", platform: "win32", label: "normal/1.2.3-beta.1 windows" },
  { version: "1.2.3", platform: "freebsd", label: "" },
  { version: "1.2", platform: "linux", label: "" },
  { version: "v1.2.3", platform: "linux", label: "" },
  { version: "1.2.3-.1", platform: "linux", label: "" },
  { version: "1.2.3+4", platform: "linux", label: "" },
]) {
  test(`${version} on ${platform} is told to the cloud as "${label}"`, () => {
    assert.equal(appLabel(version, platform, normal), label);
  });
}
