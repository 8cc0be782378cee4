import { createHash, randomBytes, timingSafeEqual } from "node:crypto";

const digest = (text: string) => createHash("sha256").update(text, "utf8").digest();

/** The one-way digest under which a secret may be stored and compared. */
export const digestOf = (text: string): string => digest(text).toString("hex");

/** Whether two secrets are equal, in constant time. An empty reference never matches. */
export function secretsMatch(provided: string | null | undefined, reference: string | undefined) {
  if (!reference || typeof provided !== "string") return false;
  return timingSafeEqual(digest(provided), digest(reference));
}

/** A new secret of 64 hex digits. */
export const newSecret = (): string => randomBytes(32).toString("hex");
