import { createMessage, generateKey, sign } from "openpgp";

/** A fresh release key, and a function that makes armored detached signatures with it. */
export async function createSigner() {
  const { privateKey } = await generateKey({ userIDs: [{ name: "Releases" }], format: "object" });
  return {
    privateKey: privateKey.armor(),
    publicKey: privateKey.toPublic().armor(),
    fingerprint: privateKey.getFingerprint(),
    sign: async (binary: Uint8Array): Promise<string> =>
      sign({ message: await createMessage({ binary }), signingKeys: privateKey, detached: true }),
  };
}
