import { once } from "node:events";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";

export const PAGE_HEADERS = {
  "content-type": "text/html; charset=utf-8",
  "cache-control": "no-store",
} as const;

/** `url` is null for a request target that cannot be parsed. */
type Handler = (url: URL | null, response: ServerResponse, request: IncomingMessage) => void;

/** A short-lived server on 127.0.0.1 for a browser to come back to. Port 0 takes any free one. */
export async function listenOnLoopback(port: number, handle: Handler) {
  const server = createServer((request, response) =>
    handle(URL.parse(request.url ?? "", "http://127.0.0.1"), response, request),
  );
  // Browsers open spare connections and leave them idle; those must not keep the app alive.
  server.on("connection", (socket) => socket.unref());
  server.listen(port, "127.0.0.1");
  await once(server, "listening");
  return {
    port: (server.address() as AddressInfo).port,
    unref: () => void server.unref(),
    /** Frees the port at once. */
    close() {
      if (server.listening) server.close();
      server.closeAllConnections();
    },
  };
}
