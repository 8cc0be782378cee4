// The format of the saved sign-in: JSON, sealed with AES-256-GCM under the vault key.
import { createCipheriv, createDecipheriv, randomBytes } from "node:crypto";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import type { SignedInUser } from "@ombrelay/types/desktop/sign-in";
import type { TokenSet } from "../token-set.ts";

const VAULT_VERSION = 1;
const CIPHER = "aes-256-gcm";
const IV_BYTES = 12;
const TAG_BYTES = 16;

export type SignInRecord = { version: 1; user: SignedInUser; tokens: TokenSet };

export function sealRecord(record: SignInRecord, key: Buffer): string {
  // Each seal draws a new IV, since GCM loses its protection when one key meets the same IV twice.
  const iv = randomBytes(IV_BYTES);
  const cipher = createCipheriv(CIPHER, key, iv);
  const data = Buffer.concat([cipher.update(JSON.stringify(record), "utf8"), cipher.final()]);
  return JSON.stringify({
    v: VAULT_VERSION,
    iv: iv.toString("base64"),
    tag: cipher.getAuthTag().toString("base64"),
    data: data.toString("base64"),
  });
}

/** Throws for another version, another key and any change to the file. */
export function openRecord(text: string, key: Buffer): SignInRecord {
  const { v, iv, tag, data } = fieldsOf(JSON.parse(text));
  if (v !== VAULT_VERSION) throw new Error("Unsupported Brivane credential file.");
  // A field that is absent turns into the text "undefined" here, so it fails at the tag rather
  // than with a type error.
  const bytes = (value: unknown) => Buffer.from(String(value), "base64");
  // With the tag length fixed at 16 bytes, `setAuthTag` refuses a shorter tag, which would be
  // easier to match by chance.
  const decipher = createDecipheriv(CIPHER, key, bytes(iv), { authTagLength: TAG_BYTES });
  // The tag has to be set before `final()`, which throws when key, IV, data and tag don't belong
  // together. `JSON.parse` therefore never sees altered text.
  decipher.setAuthTag(bytes(tag));
  return JSON.parse(Buffer.concat([decipher.update(bytes(data)), decipher.final()]).toString());
}
