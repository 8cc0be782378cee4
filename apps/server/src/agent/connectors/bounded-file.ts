import { constants } from "node:fs";
import { open } from "node:fs/promises";

export type Bounds = { maxBytes: number; signal?: AbortSignal };

/** Returns the bytes of a regular file. Throws for anything else, and for a file over the limit. */
export async function readRegularFile(
  path: string,
  { maxBytes, signal }: Bounds,
): Promise<Uint8Array> {
  signal?.throwIfAborted();
  // Non-blocking, so that opening a named pipe can't hang. Windows has no such flag.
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
