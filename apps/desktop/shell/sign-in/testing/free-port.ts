import { randomInt } from "node:crypto";
import { listenOnLoopback } from "../browser/loopback-server.ts";

/**
 * A port for a listener that opens only later. One that the system picks would lie in the range
 * that it also gives to outgoing connections, and could be gone by then.
 */
export async function freePort(): Promise<number> {
  const server = await listenOnLoopback(randomInt(12_000, 32_000), () => {}).catch((error) => {
    if (error.code !== "EADDRINUSE") throw error;
  });
  server?.close();
  return server?.port ?? (await freePort());
}
