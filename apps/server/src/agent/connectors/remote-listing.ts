import { isEventStream } from "../../core/engine-client/event-stream.ts";
import { externalFetch, loopbackFetch } from "../../core/http/outbound.ts";
import { createMcpSession, eventsIn, headersOfEntry, type McpReply } from "./mcp-http.ts";
import { ANSWER_TIMEOUT_MS } from "./mcp-messages.ts";

/** Returns a remote MCP server's response to the request for its tools. */
export async function askRemoteServer(entry: Record<string, unknown>): Promise<unknown> {
  const { href, hostname } = new URL(typeof entry.url === "string" ? entry.url : "");
  const endpoint = {
    url: href,
    headers: headersOfEntry(entry),
    timeoutMs: ANSWER_TIMEOUT_MS,
    followsRedirects: true,
    fetch: ["127.0.0.1", "localhost"].includes(hostname) ? loopbackFetch : externalFetch,
  };
  const session = createMcpSession(endpoint, ["mcp-session-id"]);
  rpcMessageOf(accepted(await session.initialize())); // stop here if the server doesn't speak MCP
  accepted(await session.notifyInitialized());
  return rpcMessageOf(accepted(await session.request("tools/list")));
}

function accepted(reply: McpReply): McpReply {
  if (!reply.ok) throw new Error(`The server answered ${reply.status}.`);
  return reply;
}

/** The JSON-RPC message in a reply; its last data line if the reply is an event stream. */
function rpcMessageOf(reply: McpReply): unknown {
  if (!isEventStream(reply)) return JSON.parse(reply.text);
  const last = eventsIn(reply.text).at(-1)?.split("\n").at(-1);
  return last ? JSON.parse(last) : null;
}
