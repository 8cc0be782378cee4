// Binds the server's port before anything else starts. The engine must be told the port that the
// server really holds, or its model calls, with the server's token, could go to another program.

import type { ServerConfig } from "../core/config/server-config.ts";
import { jsonResponse } from "../core/http/errors.ts";
import { type RequestHandler, serve } from "../core/http/listener.ts";

const IDLE_SECONDS = 120;

export type BoundPort = Awaited<ReturnType<typeof bindPort>>;

/**
 * Binds, and stores the port in the configuration. Responds with 503 until it is given a handler.
 */
export async function bindPort(config: ServerConfig) {
  let handler: RequestHandler = () => {
    const message = "The server is still starting. Try again in a moment.";
    const answer = jsonResponse({ code: "server_starting", message }, 503);
    answer.headers.set("Retry-After", "1");
    return answer;
  };
  const { port, stop } = await serve({
    hostname: config.host,
    port: config.port,
    fetch: (request) => handler(request),
    idleTimeout: IDLE_SECONDS,
  });
  config.port = port;
  return {
    port,
    stop,
    setHandler(next: RequestHandler): void {
      handler = next;
    },
  };
}
