// MCP over HTTP POST, for everything that asks a remote MCP server directly. Each caller decides
// what a status means and which event of a stream counts.

import { readBodyWithin } from "@ombrelay/foundation/async/bounded-read";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { createEventSplitter, EVENT_END } from "../../core/engine-client/event-stream.ts";
import { externalFetch } from "../../core/http/outbound.ts";
import { ANSWER_MAX_LENGTH, INITIALIZE, INITIALIZED } from "./mcp-messages.ts";

export type McpFetch = (address: string, options: RequestInit) => Promise<Response>;

export type McpEndpoint = {
  url: string;
  /** Laid over "accept" and "content-type". */
  headers: Record<string, string>;
  /** For each request, from its start to the end of its response's body. */
  timeoutMs: number;
  /** Ends a request before its time limit. */
  signal?: AbortSignal;
  /** The largest body that is read. */
  maxBytes?: number;
  /** Off unless set: the headers and the message are meant for this address alone. */
  followsRedirects?: boolean;
  fetch?: McpFetch;
};

export type McpReply = Pick<Response, "ok" | "status" | "headers"> & { text: string };

/** The string-valued headers of a stored MCP entry. */
export const headersOfEntry = (entry: Record<string, unknown>): Record<string, string> =>
  Object.fromEntries(
    Object.entries(fieldsOf(entry.headers)).filter(
      (header): header is [string, string] => typeof header[1] === "string",
    ),
  );

/** For a caller that judges the response before it reads the body, under a limit of its own. */
export function sendMcpMessage(
  endpoint: Omit<McpEndpoint, "timeoutMs" | "maxBytes">,
  message: object,
): Promise<Response> {
  const { url, signal, fetch = externalFetch } = endpoint;
  const headers: Record<string, string> = {
    accept: "application/json, text/event-stream",
    "content-type": "application/json",
  };
  for (const [name, value] of Object.entries(endpoint.headers)) headers[name.toLowerCase()] = value;
  const redirect = endpoint.followsRedirects ? "follow" : "manual";
  return fetch(url, { method: "POST", headers, body: JSON.stringify(message), redirect, signal });
}

/**
 * Sends one message. Any status is a reply; throws when there is no response, or when its body is
 * too long or doesn't end in time.
 */
export async function mcpJsonRpcPost(
  endpoint: McpEndpoint,
  message: object,
  { readsBody = true } = {},
): Promise<McpReply> {
  const { timeoutMs, maxBytes = ANSWER_MAX_LENGTH } = endpoint;
  const limit = new AbortController();
  const timer = setTimeout(() => {
    limit.abort(new DOMException("The operation was aborted due to timeout", "TimeoutError"));
  }, timeoutMs);
  const signal = endpoint.signal ? AbortSignal.any([endpoint.signal, limit.signal]) : limit.signal;
  try {
    const response = await sendMcpMessage({ ...endpoint, signal }, message);
    if (!readsBody) await response.body?.cancel().catch(() => {});
    const body = readsBody ? await readBodyWithin(response, { maxBytes, signal }) : undefined;
    const text = new TextDecoder().decode(body);
    return { ok: response.ok, status: response.status, headers: response.headers, text };
  } finally {
    clearTimeout(timer);
  }
}

/**
 * One conversation with a server: `initialize`, `notifyInitialized`, then one `request`. The
 * headers in `echoes` that come with the first reply go back with the later messages.
 */
export function createMcpSession(
  endpoint: McpEndpoint,
  echoes: readonly string[] = ["mcp-session-id", "mcp-protocol-version"],
) {
  const session = { ...endpoint, headers: { ...endpoint.headers } };
  return {
    async initialize(clientInfo = INITIALIZE.params.clientInfo): Promise<McpReply> {
      const params = { ...INITIALIZE.params, clientInfo };
      const reply = await mcpJsonRpcPost(session, { ...INITIALIZE, params });
      for (const name of echoes) {
        const value = reply.headers.get(name);
        if (value) session.headers[name] = value;
      }
      return reply;
    },
    /** The reply's body is not read. */
    notifyInitialized: () => mcpJsonRpcPost(session, INITIALIZED, { readsBody: false }),
    request: (method: string, params: object = {}) =>
      mcpJsonRpcPost(session, { jsonrpc: "2.0", id: 2, method, params }),
    /** Lets the server forget the session, if it keeps one. Never rejects. */
    async end(): Promise<void> {
      const { url, headers, timeoutMs, fetch = externalFetch } = session;
      if (!headers["mcp-session-id"]) return;
      const signal = AbortSignal.timeout(timeoutMs);
      await fetch(url, { method: "DELETE", headers, signal }).then(
        (response) => response.body?.cancel(),
        () => {},
      );
    },
  };
}

/** Each event in a whole event stream. The name is empty for an event without one. */
export function namedEventsIn(text: string): { name: string; data: string }[] {
  const events: { name: string; data: string }[] = [];
  const keep = (data: string, name: string) => events.push({ name, data });
  const take = createEventSplitter(keep, { longest: Number.POSITIVE_INFINITY });
  take(Buffer.from(text));
  take(EVENT_END);
  return events;
}

/** The data of each event in a whole event stream. */
export const eventsIn = (text: string): string[] => namedEventsIn(text).map(({ data }) => data);
