import { createHash } from "node:crypto";
import { createReadStream } from "node:fs";
import { naming } from "./look-up.ts";

/** The digest of a file. Streamed, so that a large file doesn't hold the thread. Any failure names it. */
export async function digestOfFile(
  path: string,
  algorithm = "sha256",
  encoding: "hex" | "base64" = "hex",
): Promise<string> {
  const hash = createHash(algorithm);
  try {
    for await (const chunk of createReadStream(path)) hash.update(chunk);
  } catch (error) {
    naming(path)(error);
  }
  return hash.digest(encoding);
}
