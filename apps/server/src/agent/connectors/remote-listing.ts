import { jsonIn } from "@ombrelay/foundation/values/json-text";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { eventsOf, isEventStream } from "../../core/engine-client/event-stream.ts";
import { externalFetch, loopbackFetch } from "../../core/http/outbound.ts";
import {
  createMcpSession,
  eventsIn,
  headersOfEntry,
  type McpReply,
  sendMcpMessage,
} from "./mcp-http.ts";
import { ANSWER_TIMEOUT_MS, INITIALIZE, INITIALIZED, LIST_TOOLS } from "./mcp-messages.ts";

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
  const opening = await session.initialize();
  // So do servers of the older transport refuse the newer one's first message.
  if ([400, 404, 405].includes(opening.status)) {
    return askOlderServer(endpoint).catch(() => accepted(opening));
  }
  try {
    rpcMessageOf(accepted(opening)); // stop here if the server doesn't speak MCP
    accepted(await session.notifyInitialized());
    return rpcMessageOf(accepted(await session.request("tools/list")));
  } finally {
    void session.end();
  }
}

/**
 * The older transport (HTTP with server-sent events): one long stream holds all that the server says,
 * first the address for what it is told.
 */
async function askOlderServer(endpoint: Parameters<typeof sendMcpMessage>[0]): Promise<unknown> {
  const { url, fetch = externalFetch } = endpoint;
  const done = new AbortController();
  const signal = AbortSignal.any([done.signal, AbortSignal.timeout(ANSWER_TIMEOUT_MS)]);
  try {
    const headers = { ...endpoint.headers, accept: "text/event-stream" };
    const { body } = await fetch(url, { headers, signal });
    let inbox: URL | undefined;
    const say = async (message: object) => {
      const reply = await sendMcpMessage({ ...endpoint, url: String(inbox), signal }, message);
      await reply.body?.cancel();
    };
    for await (const data of body ? eventsOf(body) : []) {
      if (!inbox) {
        inbox = new URL(data, url);
        // It is sent the entry's keys.
        if (inbox.origin !== new URL(url).origin) break;
        await say(INITIALIZE);
        continue;
      }
      const message = fieldsOf(jsonIn(data));
      if (message.id === 1) for (const next of [INITIALIZED, LIST_TOOLS]) await say(next);
      if (message.id === 2) return message;
    }
    throw new Error("The server gave no list of tools.");
  } finally {
    done.abort();
  }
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
