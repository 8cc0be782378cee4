// The client checks a download only against the digest in the feed, which whoever controls the
// feed can change. So an AppImage installs only with a good signature by the maker's release key.
import { createReadStream } from "node:fs";
import { basename } from "node:path";
import { messageOf } from "@ombrelay/foundation/values/errors";
import type { FeedUpdate } from "./release-files.ts";

const CHUNK_BYTES = 256 * 1024;
const SIGNATURE_LIMIT_MS = 30_000;

type Signed = { filePath: string; signatureArmored: string; publicKeyArmored: string };

/** Throws unless the key has signed the file, which is streamed: read whole, it would hold the main thread. */
export async function verifyDetachedSignature(signed: Signed): Promise<void> {
  const { createMessage, readKey, readSignature, verify } = await import("openpgp");
  const [verificationKeys, signature] = await Promise.all([
    readKey({ armoredKey: signed.publicKeyArmored }),
    readSignature({ armoredSignature: signed.signatureArmored }),
  ]);
  const file = createReadStream(signed.filePath, { highWaterMark: CHUNK_BYTES });
  const message = await createMessage({ binary: ReadableStream.from<Uint8Array>(file) });
  const result = await verify({ message, signature, verificationKeys, format: "binary" });
  const [first] = result.signatures;
  if (!first) throw new Error("no signature");
  // The verifier passes the data on, and keeps in memory whatever isn't taken from it.
  await Promise.all([first.verified, result.data.pipeTo(new WritableStream())]);
}

export type AppImageDownload = { files: string[]; updateInfo: FeedUpdate; feedUrl: string };

/** Throws a sentence for the member unless the downloaded AppImage may be installed. */
export async function verifyAppImageUpdate(
  download: AppImageDownload & { fetchImpl: typeof fetch; publicKey: string },
): Promise<void> {
  const { files, updateInfo, feedUrl, fetchImpl, publicKey } = download;
  const filePath = files.find((path) => path.endsWith(".AppImage"));
  const name = updateInfo.files?.find(({ url }) => url.endsWith(".AppImage"))?.url;
  if (!filePath || !name) throw refusal("The update has no AppImage to check");
  // The feed is unsigned: it could offer an older, validly signed file under a newer number.
  if (!name.endsWith(`-${updateInfo.version}.AppImage`)) {
    throw refusal(`The update's AppImage ${name} is not version ${updateInfo.version}`);
  }
  if (!feedUrl) {
    throw new Error("The update's feed is unknown, so its signature could not be checked.");
  }

  let signatureArmored: string;
  try {
    const response = await fetchImpl(new URL(`${name}.asc`, feedUrl.replace(/\/?$/, "/")), {
      signal: AbortSignal.timeout(SIGNATURE_LIMIT_MS),
    });
    if (!response.ok) throw new Error(`HTTP ${response.status}`);
    signatureArmored = await response.text();
  } catch (error) {
    throw refusal(`The update's signature could not be fetched (${messageOf(error)})`);
  }
  try {
    await verifyDetachedSignature({ filePath, signatureArmored, publicKeyArmored: publicKey });
  } catch (error) {
    const why = `The update's signature did not check out (${messageOf(error)})`;
    throw refusal(why, basename(filePath));
  }
}

const refusal = (why: string, what = "it") => new Error(`${why}, so ${what} was not installed.`);
