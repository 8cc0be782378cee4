/*
 * Pins the order and the leniency of compareVersions, and how isVersionNewer falls back where no
 * comparison is possible.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { compareVersions, isVersionNewer } from "./versions.ts";

test("versions rise in this order", () => {
  // Numeric identifiers compare by value, so alpha.2 precedes alpha.10.
  const prereleases = ["alpha", "alpha.2", "alpha.10", "alpha.beta", "rc"];
  const rising = ["1.1.9", ...prereleases.map((name) => `1.2.0-${name}`), "1.2.0", "1.10"];
  for (const [at, left] of rising.entries()) {
    for (const [to, right] of rising.entries()) {
      assert.equal(compareVersions(left, right), Math.sign(at - to), `${left} and ${right}`);
    }
  }
});

test("spelling makes no difference, and what is no version is newer when it differs", () => {
  assert.equal(compareVersions("V1.2", "1.2.0+5"), 0);
  // Text after a second hyphen is dropped, which leaves "rc" on both sides.
  assert.equal(compareVersions("1.2.0-rc-1", "1.2.0-rc"), 0);
  assert.equal(compareVersions("1.x", "1.2"), null);
  assert.deepEqual([isVersionNewer("1.x", "1.2"), isVersionNewer("1.x", "1.x")], [true, false]);
});
