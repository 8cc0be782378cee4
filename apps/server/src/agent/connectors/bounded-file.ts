import { constants } from "node:fs";
import { open } from "node:fs/promises";

export type Bounds = { maxBytes: number; signal?: AbortSignal };

/** The bytes of a regular file; fails for anything else, and for a longer one. */
export async function readRegularFile(
  path: string,
  { maxBytes, signal }: Bounds,
): Promise<Uint8Array> {
  signal?.throwIfAborted();
  // So that a pipe never holds the open; Windows has no such flag.
  const file = await open(path, constants.O_RDONLY | (constants.O_NONBLOCK ?? 0));
  try {
    if (!(await file.stat()).isFile()) throw new Error(`${path} is not a regular file.`);
    const stream = file.createReadStream({ end: maxBytes, autoClose: false, signal });
    const bytes = Buffer.concat(await Array.fromAsync(stream));
    if (bytes.length > maxBytes) throw new Error(`${path} is larger than ${maxBytes} bytes.`);
    return bytes;
  } finally {
    await file.close();
  }
}
