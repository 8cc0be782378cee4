// The keychain is a key file in the home folder. It protects nothing from whoever can read that.
import { createCipheriv, createDecipheriv, randomBytes } from "node:crypto";
import { existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import type { SafeStorage } from "electron";
import { apiEmitter } from "../api/objects.ts";
import type { Context } from "../context.ts";

/**
 * A sealed text is the nonce, the ciphertext and the tag, in that order, and decryptString slices
 * by these two sizes. "secret" becomes 12 + 6 + 16 = 34 bytes.
 */
const [NONCE_BYTES, TAG_BYTES] = [12, 16];

export function createSafeStorage({ app, settings, faults, shown }: Context): SafeStorage {
  const keyFile = join(settings.home, ".desktop-stand-in", "keychain.key");

  // The key is made on first use and read from disk on each call. If the file is deleted, the next
  // call makes another key, and texts sealed with the old one no longer decrypt.
  function key(): Buffer {
    if (!existsSync(keyFile)) {
      mkdirSync(dirname(keyFile), { recursive: true });
      writeFileSync(keyFile, randomBytes(32), { mode: 0o600 });
    }
    return readFileSync(keyFile);
  }

  /** Every use is recorded, because on a real system it may bring up a prompt. */
  function isAvailable(): boolean {
    shown.noteCall("safeStorage");
    // An absent keychain throws from here, so even the question of availability fails; an
    // unavailable one only answers false.
    if (faults.has("keychain-absent")) throw new Error("This system has no secure storage.");
    return app.isReady() && !faults.has("keychain-unavailable");
  }

  function encryptString(text: string): Buffer {
    if (!isAvailable()) throw new Error("Encryption is not available.");
    if (faults.has("keychain-seal-refused")) throw new Error("Error while encrypting the text.");
    // GCM must not use a nonce twice with one key. A fresh one each time also makes equal texts
    // seal to different bytes.
    const nonce = randomBytes(NONCE_BYTES);
    const cipher = createCipheriv("aes-256-gcm", key(), nonce);
    return Buffer.concat([nonce, cipher.update(text), cipher.final(), cipher.getAuthTag()]);
  }

  function decryptString(bytes: Buffer): string {
    if (!isAvailable()) throw new Error("Decryption is not available.");
    if (faults.has("keychain-denied")) throw new Error("Decryption is temporarily unavailable.");
    try {
      const used = faults.has("keychain-wrong-key") ? randomBytes(32) : key();
      const cipher = createDecipheriv("aes-256-gcm", used, bytes.subarray(0, NONCE_BYTES));
      // The tag has to be set before final(), which throws if the key, nonce or ciphertext doesn't
      // match it. That is how a wrong key ends in the catch below.
      cipher.setAuthTag(bytes.subarray(-TAG_BYTES));
      const text = cipher.update(bytes.subarray(NONCE_BYTES, -TAG_BYTES));
      return Buffer.concat([text, cipher.final()]).toString();
    } catch (cause) {
      throw new Error("Error while decrypting the ciphertext.", { cause });
    }
  }

  return apiEmitter<SafeStorage>("safeStorage", {
    isEncryptionAvailable: isAvailable,
    // Being async turns a throw into a rejected promise.
    isAsyncEncryptionAvailable: async () => isAvailable(),
    encryptString,
    decryptString,
    encryptStringAsync: async (text) => encryptString(text),
    decryptStringAsync: async (bytes) => ({
      result: decryptString(bytes),
      shouldReEncrypt: faults.has("keychain-rotated"),
    }),
    getSelectedStorageBackend() {
      if (!app.isReady()) return "unknown";
      return faults.has("keychain-basic-text") ? "basic_text" : "gnome_libsecret";
    },
  });
}
