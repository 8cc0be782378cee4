import { hash, randomBytes, timingSafeEqual } from "node:crypto";

/** SHA-256 in hexadecimal: what a secret may be stored and compared as, or content be named by. */
export const digestOf = (content: string | Uint8Array): string => hash("sha256", content);

/** Caches the digests of this process's few secrets, which are compared on every request. */
const references = new Map<string, Buffer>();

/** Whether two secrets are equal, in constant time. An empty reference never matches. */
export function secretsMatch(provided: string | null | undefined, reference: string | undefined) {
  if (!reference || typeof provided !== "string") return false;
  let expected = references.get(reference);
  if (!expected) references.set(reference, (expected = Buffer.from(digestOf(reference))));
  return timingSafeEqual(Buffer.from(digestOf(provided)), expected);
}

/** A new secret of 64 hex digits. */
export const newSecret = (): string => randomBytes(32).toString("hex");
