// Sends the server's port whatever bytes are given, which no HTTP client would.
import { once } from "node:events";
import { connect, type Socket } from "node:net";

export async function openSocket(port: number): Promise<Socket> {
  const socket = connect({ port, host: "127.0.0.1" });
  await once(socket, "connect");
  // The server may cut it off at any time.
  return socket.on("error", () => {});
}

/** The Skills list waits 10 s for a project's reload, and answers with what the engine has then. */
const ANSWER_LIMIT_MS = 15_000;

/** The status of the first response, 0 when the connection is closed without one. */
export async function statusOf(port: number, ...pieces: (string | Uint8Array)[]): Promise<number> {
  const socket = await openSocket(port);
  const answer = Promise.withResolvers<string>();
  socket.once("data", (data) => answer.resolve(data.toString("latin1")));
  socket.once("close", () => answer.resolve(""));
  const late = setTimeout(
    () => answer.reject(new Error(`no answer within ${ANSWER_LIMIT_MS / 1000} s`)),
    ANSWER_LIMIT_MS,
  );
  try {
    for (const piece of pieces) {
      if (socket.destroyed) break;
      const drained = new AbortController();
      // A server that cuts it off closes it, too, which ends the wait for the answer.
      const isTaken = socket.write(piece) || once(socket, "drain", drained).catch(() => {});
      await Promise.race([isTaken, answer.promise]);
      drained.abort();
    }
    return Number(/^HTTP\/1\.1 (\d+)/.exec(await answer.promise)?.[1] ?? 0);
  } finally {
    clearTimeout(late);
    socket.destroy();
  }
}

export const headOf = (line: string, headers: Record<string, string> = {}): string =>
  [
    `${line} HTTP/1.1`,
    ...Object.entries({ host: "127.0.0.1", ...headers }).map((header) => header.join(": ")),
    "",
    "",
  ].join("\r\n");
