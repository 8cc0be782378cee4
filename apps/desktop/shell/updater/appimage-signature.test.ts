/*
 * Writes random bytes to a temporary folder under an AppImage's name, signs them with a key made
 * for the run, and passes them to verifyAppImageUpdate with a stubbed fetch. The defaults make a
 * download that is accepted, and each refused case changes one input and matches the sentence that
 * is thrown. The last test gives checkReleaseKey matching and mismatched keys and fingerprints.
 */
import assert from "node:assert/strict";
import { randomBytes } from "node:crypto";
import { mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { after, test } from "node:test";
import { verifyAppImageUpdate } from "./appimage-signature.ts";
import { checkReleaseKey } from "./release-key.ts";
import { createSigner } from "./testing/signing.ts";

const folder = await mkdtemp(join(tmpdir(), "appimage-"));
after(() => rm(folder, { recursive: true }));
const [maker, stranger] = [await createSigner(), await createSigner()];
const name = "brivane-work-linux-x86_64-2.1.0.AppImage";
/**
 * The check streams the file in chunks of 262,144 bytes, so this size takes three reads and not
 * one.
 */
const bytes = randomBytes(700_000);
await writeFile(join(folder, name), bytes);
const good = await maker.sign(bytes);

/**
 * Defaults replace only undefined, so an empty signature or key in a row stays empty and reaches
 * the code under test.
 */
const verify = ({ signature = good, version = "2.1.0", publicKey = maker.publicKey }) =>
  verifyAppImageUpdate({
    files: [join(folder, name)],
    updateInfo: { version, files: [{ url: name }] },
    feedUrl: "https://feed.example/beta",
    publicKey,
    // Answers only at the feed's address plus a slash, the file's name and `.asc`, so a wrongly
    // joined address would fail as a 404.
    fetchImpl: async (url) =>
      signature && String(url) === `https://feed.example/beta/${name}.asc`
        ? new Response(signature)
        : new Response(null, { status: 404 }),
  });

test("an AppImage that the maker signed may be installed", () => verify({}));

const bad = /did not check out \(.+\), so brivane-work-.*AppImage was not installed\.$/;
for (const [what, change, sentence] of [
  ["another key's signature", { signature: await stranger.sign(bytes) }, bad],
  ["the signature of other bytes", { signature: await maker.sign(bytes.subarray(0, -1)) }, bad],
  ["a web page as its signature", { signature: "<html>" }, bad],
  ["no release key in the build", { publicKey: "" }, bad],
  ["no signature", { signature: "" }, /could not be fetched \(HTTP 404\)/],
  ["a newer number than its name", { version: "2.2.0" }, /is not version 2\.2\.0, so it was not/],
] as const) {
  test(`an AppImage with ${what} is refused`, () => assert.rejects(verify(change), sentence));
}

test("a build takes only a public key with its own fingerprint", async () => {
  const check = (linuxReleaseKey: string, linuxReleaseKeyFingerprint: string) =>
    checkReleaseKey({ linuxReleaseKey, linuxReleaseKeyFingerprint });
  await check(maker.publicKey, maker.fingerprint);
  await assert.rejects(check(maker.publicKey, stranger.fingerprint), /the key's fingerprint is/);
  await assert.rejects(check(maker.publicKey, ""), /together/);
  await assert.rejects(check(maker.privateKey, maker.fingerprint), /private key/);
});
