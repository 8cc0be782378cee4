import { createHash } from "node:crypto";
import { createReadStream } from "node:fs";

/** The digest of a file. Streamed, so that a large file doesn't hold the thread. */
export async function digestOfFile(
  path: string,
  algorithm = "sha256",
  encoding: "hex" | "base64" = "hex",
): Promise<string> {
  const hash = createHash(algorithm);
  for await (const chunk of createReadStream(path)) hash.update(chunk);
  return hash.digest(encoding);
}
