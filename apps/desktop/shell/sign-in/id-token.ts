import { createPublicKey, type JsonWebKey, verify } from "node:crypto";
import { parseJsonObject } from "@ombrelay/foundation/files/json-object";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";

/** How far the two clocks may differ. */
const EXPIRY_SKEW_MS = 60_000;

export type Claims = Record<string, unknown>;

/** The provider's keys: the cached set, or with `fresh` one fetched now. */
export type KeySource = (options: { fresh: boolean }) => Promise<unknown[]>;

/** Takes the token apart without checking anything but its form. */
export function decodeIdToken(token: unknown) {
  const parts = typeof token === "string" ? token.split(".") : [];
  const [header, claims] = parts.slice(0, 2).map(decodePart);
  if (parts.length !== 3 || !header || !claims) {
    throw new Error("Brivane returned a malformed id_token.");
  }
  const signed = Buffer.from(`${parts[0]}.${parts[1]}`);
  return { header, claims, signed, signature: Buffer.from(parts[2]!, "base64url") };
}

const decodePart = (part: string) => parseJsonObject(Buffer.from(part, "base64url").toString());

export async function verifyIdTokenSignature(token: unknown, getKeys: KeySource): Promise<Claims> {
  const { header, claims, signed, signature } = decodeIdToken(token);
  // Refusing "none" and HMAC means that a public key can never serve as a shared secret.
  if (header["alg"] !== "RS256") throw new Error("Brivane id_token must be signed with RS256.");
  const findKey = async (fresh: boolean) =>
    (await getKeys({ fresh })).find((key) => isSigningKey(key, header["kid"]));
  // An unknown key id is what a rotation of the provider's keys looks like.
  const jwk = (await findKey(false)) ?? (await findKey(true));
  if (!jwk) throw new Error("Brivane id_token was signed with an unknown key.");
  const key = createPublicKey({ key: jwk as JsonWebKey, format: "jwk" });
  if (!verify("RSA-SHA256", signed, key, signature)) {
    throw new Error("Brivane id_token signature is invalid.");
  }
  return claims;
}

function isSigningKey(key: unknown, wantedId: unknown) {
  const { kid, kty, alg = "RS256", use = "sig" } = fieldsOf(key);
  return kid === wantedId && kty === "RSA" && alg === "RS256" && use === "sig";
}

type Expected = { issuer: string; clientId: string; nonce?: string | undefined; now: number };

export function validateIdTokenClaims(claims: Claims, expected: Expected) {
  const { iss, aud, azp, exp, nonce, sub } = claims;
  const audiences = Array.isArray(aud) ? aud : [aud];
  const refused = (why: string) => new Error(`Brivane id_token ${why}.`);
  if (iss !== expected.issuer) throw refused("has an unexpected issuer");
  if (!audiences.includes(expected.clientId)) throw refused("was not issued to this app");
  if (audiences.length > 1 && azp !== expected.clientId) throw refused("has an unexpected azp");
  if (typeof exp !== "number" || exp * 1000 <= expected.now - EXPIRY_SKEW_MS) {
    // The token is seconds old, so it is the clock that is ahead.
    throw refused("has expired. Check the date, time and time zone of this computer");
  }
  if (expected.nonce !== undefined && nonce !== expected.nonce) {
    throw refused("nonce does not match");
  }
  if (typeof sub !== "string" || sub === "") throw refused("has no subject");
  return claims as Claims & { sub: string };
}
