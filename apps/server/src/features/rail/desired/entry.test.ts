/*
 * Runs proposed entries through normalisation and then through the strict check, first one that
 * passes and then variants that each break one rule. The later tests join the entry with its
 * metadata to see what moves the revision, and that the token stays out of what is reported. All
 * of them start from the same good entry, so a result can be traced to the one thing that was
 * changed.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import {
  normalizeCloudMcpConfig,
  redactedConfig,
  strictCloudMcpDesiredConfigProblem,
} from "./entry.ts";
import { calculateCloudMcpDesiredRevision, extractDesiredMetadata } from "./metadata.ts";

const ADDRESS = "https://cloud.example/api/mcp/agent";
const GOOD = {
  enabled: true,
  url: ADDRESS,
  headers: { Authorization: "Bearer s3cret" },
  oauth: false,
};
/**
 * The only origin that the check will accept, scheme included, which is why the http variant below
 * is refused.
 */
const config = { tesselApiOrigins: () => ["https://cloud.example"] };

test("a proposal keeps only the rail's fields", () => {
  // `command` is not a field of the rail, and `timeout` is text instead of a number, so both are
  // dropped. The missing `type` is filled in.
  const proposed = { ...GOOD, url: ` ${ADDRESS}/// `, command: ["rm"], timeout: "1" };
  const entry = normalizeCloudMcpConfig(proposed);
  assert.deepEqual(entry, { type: "remote", ...GOOD });
  assert.equal(strictCloudMcpDesiredConfigProblem(entry, config), null);
  assert.deepEqual(redactedConfig(entry).headers, {
    keys: ["Authorization"],
    authorizationPresent: true,
  });
});

// The check reports only the first problem it finds, so each row changes a single field and leaves
// the earlier checks satisfied.
for (const [change, said] of [
  [{ type: "local" }, /must be configured as a remote/],
  [{ enabled: "true" }, /is disabled/],
  [{ url: `${ADDRESS}?to=elsewhere` }, /valid http\(s\) endpoint/],
  [{ url: `${ADDRESS}s` }, /valid http\(s\) endpoint/],
  [{ url: ADDRESS.replace("//", "//ada:pw@") }, /own origin/],
  [{ url: ADDRESS.replace("https", "http") }, /own origin/],
  [{ headers: { AUTHORIZATION: "  " } }, /missing an Authorization header/],
  [{ oauth: true }, /not OAuth/],
  [{ oauth: undefined }, /not OAuth/],
] as const) {
  // The change is printed as a list of pairs because JSON drops an undefined field of an object
  // but writes null inside an array. The title of the last row would otherwise be an empty object.
  test(`an entry with ${JSON.stringify(Object.entries(change))} is refused`, () => {
    // Normalisation can remove the changed field: the text "true" is no boolean, so `enabled` is
    // gone by the time it is checked.
    const entry = normalizeCloudMcpConfig({ ...GOOD, ...change });
    // An entry that is not refused gives an empty text, which matches none of the patterns, so the
    // test fails.
    assert.match(strictCloudMcpDesiredConfigProblem(entry, config)?.message ?? "", said);
  });
}

test("the revision follows the token and the organisation, not the order, trigger or build", () => {
  const revisionOf = (entry: Record<string, unknown>, body = {}) =>
    calculateCloudMcpDesiredRevision(entry, extractDesiredMetadata(body, entry));
  const usual = revisionOf(GOOD);
  assert.equal(revisionOf(Object.fromEntries(Object.entries(GOOD).reverse())), usual);
  assert.equal(revisionOf(GOOD, { trigger: "startup", appVersion: "2" }), usual);
  assert.notEqual(revisionOf({ ...GOOD, headers: { Authorization: "Bearer other" } }), usual);
  assert.notEqual(revisionOf(GOOD, { organization: { id: "org-2" } }), usual);
});

test("a whole mint sent as the token's facts doesn't put the token into reports", () => {
  // The token comes in twice, as a field of the facts and in the header of `GOOD`, from which the
  // metadata takes only a digest.
  const metadata = extractDesiredMetadata({ token: { token: "s3cret", expiresAt: "soon" } }, GOOD);
  assert.equal(metadata.token.metadata.expiresAt, "soon");
  assert.doesNotMatch(JSON.stringify(metadata), /s3cret/);
});
