/*
 * Tests the two halves of ID token checking apart. Signature cases build real tokens with a key
 * pair made for the run and hand the verifier a key source of their own. Claim cases skip tokens
 * and change one good set of claims, so each refusal comes from that change.
 */
import assert from "node:assert/strict";
import { generateKeyPairSync, sign } from "node:crypto";
import { test } from "node:test";
import { validateIdTokenClaims, verifyIdTokenSignature } from "./id-token.ts";

const { privateKey, publicKey } = generateKeyPairSync("rsa", { modulusLength: 2048 });
/**
 * Carries no `alg` or `use`, so it also shows that a key without them counts as an RS256 signing
 * key.
 */
const KEY = { ...publicKey.export({ format: "jwk" }), kid: "k1" };
const encode = (value: unknown) => Buffer.from(JSON.stringify(value)).toString("base64url");

/**
 * Signs with RSA whatever the header says, so the "none" and HS256 cases are refused for their
 * header and not for a bad signature.
 */
function tokenWith(header: object = {}) {
  const text = `${encode({ alg: "RS256", kid: "k1", ...header })}.${encode({ sub: "ada" })}`;
  return `${text}.${sign("RSA-SHA256", Buffer.from(text), privateKey).toString("base64url")}`;
}

test("the key set is fetched anew only for a key that it lacks", async () => {
  for (const [cached, expected] of [
    [[KEY], [false]],
    [[], [false, true]],
  ] as const) {
    // Records each request to the key source: a cached match asks once with false, an empty cache
    // asks again with true.
    const asked: boolean[] = [];
    const claims = await verifyIdTokenSignature(tokenWith(), async ({ fresh }) => {
      asked.push(fresh);
      return fresh ? [KEY] : [...cached];
    });
    assert.deepEqual([claims, asked], [{ sub: "ada" }, expected]);
  }
});

for (const [what, token, message, key = KEY] of [
  ["two parts", "e30.e30", /malformed/],
  ["a payload that is no JSON", "e30.!.x", /malformed/],
  ["no algorithm", tokenWith({ alg: "none" }), /must be signed with RS256/],
  ["an HMAC", tokenWith({ alg: "HS256" }), /must be signed with RS256/],
  ["an unknown key", tokenWith({ kid: "k2" }), /unknown key/],
  ["a key meant for encryption", tokenWith(), /unknown key/, { ...KEY, use: "enc" }],
  ["changed claims", tokenWith().replace(/\..*\./, `.${encode({ sub: "bo" })}.`), /is invalid/],
] as const) {
  test(`a token with ${what} is refused`, () =>
    assert.rejects(
      verifyIdTokenSignature(token, async () => [key]),
      message,
    ));
}

/**
 * `now` is in milliseconds and `exp` in seconds. With 60 s of leeway the limit is 940,000 ms: 970
 * passes though it lies in the past, and 940 is refused because the limit itself counts as
 * expired.
 */
const EXPECTED = { issuer: "https://id.example/", clientId: "app", nonce: "n", now: 1_000_000 };
const GOOD = { iss: "https://id.example/", aud: "app", exp: 1100, nonce: "n", sub: "ada" };

// An undefined message marks claims that must be accepted.
for (const [change, message] of [
  [{ exp: 970 }, undefined],
  [{ aud: ["app", "api"], azp: "app" }, undefined],
  [{ iss: "https://id.example" }, /unexpected issuer/],
  [{ aud: "another-app" }, /not issued to this app/],
  [{ aud: ["app", "api"] }, /unexpected azp/],
  [{ exp: 940 }, /has expired/],
  [{ exp: "1100" }, /has expired/],
  [{ nonce: null }, /nonce does not match/],
  [{ sub: "" }, /has no subject/],
] as const) {
  test(`claims with ${JSON.stringify(change)} are ${message ? "refused" : "accepted"}`, () => {
    const check = () => validateIdTokenClaims({ ...GOOD, ...change }, EXPECTED);
    if (message) assert.throws(check, message);
    else assert.equal(check().sub, "ada");
  });
}
