/** Connects to one MCP server, whichever way it can be reached. */
import { setTimeout as pause } from "node:timers/promises";
import {
  discoverOAuthServerInfo,
  type OAuthClientProvider,
  UnauthorizedError,
} from "@modelcontextprotocol/sdk/client/auth.js";
import { Client } from "@modelcontextprotocol/sdk/client/index.js";
import { SSEClientTransport } from "@modelcontextprotocol/sdk/client/sse.js";
import { StreamableHTTPClientTransport } from "@modelcontextprotocol/sdk/client/streamableHttp.js";
import type { Transport } from "@modelcontextprotocol/sdk/shared/transport.js";
import manifest from "../../package.json" with { type: "json" };
import { messageOf } from "../http/failure.ts";
import type { McpConfig, McpStatus } from "./connections.ts";
import { createProcessTransport } from "./process-transport.ts";

/**
 * The longest that closing waits for the server to end its session.
 */
const END_SESSION_MS = 500;
const DISCOVERY_MS = 5_000;

type Needs = {
  environment: NodeJS.ProcessEnv;
  directory: string;
  limitMs: number;
  signal: AbortSignal;
  /** Only for a server that the member has signed in to. */
  authProvider?: OAuthClientProvider;
};

export type OpenClient = { client: Client; close(): Promise<void> };

/**
 * Resolves to a client that has finished the handshake, or rejects with nothing left open.
 */
export async function openClient(config: McpConfig, needs: Needs): Promise<OpenClient> {
  if (config.type === "local") {
    const [command = "", ...args] = config.command;
    // The entry's own values come last and so win over the inherited ones.
    const env = { ...needs.environment, ...config.environment } as Record<string, string>;
    const transport = createProcessTransport({ command, args, env, cwd: needs.directory });
    try {
      // The await is needed here: without it a rejection would pass by the catch below.
      return await connect(transport, needs);
    } catch (error) {
      // Adds what the program last said to the bare error, as that usually tells why it didn't
      // start. Empty parts leave no stray colon.
      const reason = [messageOf(error), transport.lastWords()].filter(Boolean).join(": ");
      throw new Error(reason, { cause: error });
    }
  }
  const url = new URL(config.url);
  // Shared by both ways, so the older one sends the same headers and tokens.
  const options = { requestInit: { headers: config.headers }, authProvider: needs.authProvider };
  const transport = new StreamableHTTPClientTransport(url, options);
  try {
    const open = await connect(transport, needs);
    return {
      client: open.client,
      async close() {
        // A server that doesn't answer can't hold up the closing, and the unreferenced timer
        // doesn't keep the process running.
        const limit = pause(END_SESSION_MS, undefined, { ref: false });
        await Promise.race([transport.terminateSession().catch(() => {}), limit]);
        await open.close();
      },
    };
  } catch (error) {
    // Servers of the older kind refuse the newer kind's first message in one of these ways.
    if (![400, 404, 405].includes(httpStatusOf(error) ?? 0)) throw error;
    // When the older way fails too, the first error is reported, as it comes from the way tried
    // first. This second attempt gets a full time limit of its own.
    return connect(new SSEClientTransport(url, options), needs).catch(() => {
      throw error;
    });
  }
}

/**
 * The client's timeout covers the response to its first message, not a transport that is still
 * starting. The race puts one limit on both and also lets a disconnect end the wait.
 */
async function connect(transport: Transport, { limitMs, signal }: Needs): Promise<OpenClient> {
  const client = new Client({ name: "opencode", version: manifest.version });
  const limit = AbortSignal.any([signal, AbortSignal.timeout(limitMs)]);
  const { promise: stopped, reject } = Promise.withResolvers<never>();
  // A disconnect keeps its own reason; otherwise the time ran out.
  const stop = () =>
    reject(signal.aborted ? signal.reason : new Error("The server didn't answer in time."));
  limit.addEventListener("abort", stop);
  try {
    // A signal that was aborted earlier fires no event, so the race alone would miss it.
    limit.throwIfAborted();
    await Promise.race([client.connect(transport, { timeout: limitMs }), stopped]);
    return { client, close: () => transport.close() };
  } catch (error) {
    // Frees the process or stream of a failed attempt. An error in closing is dropped so that the
    // first one gets out.
    await transport.close().catch(() => {});
    throw error;
  } finally {
    limit.removeEventListener("abort", stop);
  }
}

/** The status of a server that couldn't be connected, in its own words where it has any. */
export async function statusOfFailure(error: unknown, config: McpConfig): Promise<McpStatus> {
  // Comes from the sign-in provider's side, when its tokens no longer do and the member has to
  // sign in again.
  if (error instanceof UnauthorizedError) return { status: "needs_auth" };
  const status = httpStatusOf(error);
  const message = messageOf(error);
  // Signing in can help just with a 401 from a remote server whose entry doesn't rule it out.
  if (config.type === "local" || status !== 401 || config.oauth === false) {
    return { status: "failed", error: status ? `HTTP ${status}: ${message}` : message };
  }
  // A configured client id needs no registration, so the server isn't asked about it.
  if (config.oauth?.clientId || (await takesNewClients(config.url)))
    return { status: "needs_auth" };
  return {
    status: "needs_client_registration",
    error: "The server takes no client registration: its settings need a client id.",
  };
}

/**
 * Says no just when metadata was found and it names no registration endpoint. Failed discovery
 * counts as yes, so the sign-in can still be tried.
 */
async function takesNewClients(url: string) {
  // The limit holds for each request, and a discovery may make several.
  const fetchFn: typeof fetch = (input, init) =>
    fetch(input, { ...init, signal: AbortSignal.timeout(DISCOVERY_MS) });
  const found = await discoverOAuthServerInfo(url, { fetchFn }).catch(() => undefined);
  const metadata = found?.authorizationServerMetadata;
  return !metadata || metadata.registration_endpoint !== undefined;
}

/**
 * The code may also be a string such as "ECONNREFUSED" or a protocol error such as -32601. Neither
 * is an HTTP status, so both give undefined.
 */
function httpStatusOf(error: unknown) {
  const code = (error as { code?: unknown } | undefined)?.code;
  return typeof code === "number" && code >= 400 && code < 600 ? code : undefined;
}
