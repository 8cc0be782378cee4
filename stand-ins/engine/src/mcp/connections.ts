/** Keeps the connections to the MCP servers of one folder, and the tools they offer. */
import type { Client } from "@modelcontextprotocol/sdk/client/index.js";
import type { Tool as McpTool } from "@modelcontextprotocol/sdk/types.js";
import type { Tool } from "../tool.ts";
import type { McpCredentials } from "./credentials.ts";
import type { OpenClient } from "./open-client.ts";

type Common = {
  enabled?: boolean;
  /** Milliseconds to wait for one response. */
  timeout?: number;
};
/** An entry of the configuration, its references already resolved. */
export type McpConfig = Common &
  (
    | { type: "local"; command: string[]; environment?: Record<string, string> }
    | {
        type: "remote";
        url: string;
        headers?: Record<string, string>;
        /** False: never sign in; absent: find out whether the server wants it. */
        oauth?: false | { clientId?: string; clientSecret?: string; scope?: string };
      }
  );

export type RemoteMcpConfig = Extract<McpConfig, { type: "remote" }>;

export type McpStatus =
  | { status: "connecting" | "connected" | "disabled" | "needs_auth" }
  | { status: "failed" | "needs_client_registration"; error: string };

type Needs = {
  /** What local servers are given, under their own values. */
  environment: NodeJS.ProcessEnv;
  /** The folder in which local servers run. */
  directory?: string;
  credentials?: McpCredentials;
};
type Server = {
  config: McpConfig;
  status: McpStatus;
  tools: Tool[];
  open?: OpenClient;
  started?: Promise<McpStatus>;
  stop: AbortController;
};

const DEFAULT_LIMIT_MS = 60_000;

/** Loaded with the first connection, since the protocol's library would be a third of the start. */
const loadClient = async () => ({
  ...(await import("@modelcontextprotocol/sdk/types.js")),
  ...(await import("./open-client.ts")),
  ...(await import("./mcp-tool.ts")),
});

export function createMcpConnections({
  environment,
  directory = process.cwd(),
  credentials,
}: Needs) {
  const servers = new Map<string, Server>();

  async function close(server: Server) {
    const { open } = server;
    server.open = undefined;
    server.tools = [];
    await open?.close();
  }

  /** Ends what an entry has running, a connection that is still being made included. */
  async function end(server: Server | undefined) {
    if (!server) return;
    server.stop.abort(new Error("The server was disconnected."));
    await server.started;
    await close(server);
  }

  function start(name: string, config: McpConfig): Promise<McpStatus> {
    const older = servers.get(name);
    const server: Server = {
      config,
      status: { status: config.enabled === false ? "disabled" : "connecting" },
      tools: [],
      stop: new AbortController(),
    };
    servers.set(name, server);
    server.started = end(older).then(() => connect(name, server));
    return server.started;
  }

  async function connect(name: string, server: Server): Promise<McpStatus> {
    const { config, stop } = server;
    const { signal } = stop;
    const settle = (status: McpStatus) => {
      if (signal.aborted) return server.status;
      server.status = status;
      return status;
    };
    if (config.enabled === false || signal.aborted) return settle(server.status);
    const limitMs = config.timeout ?? DEFAULT_LIMIT_MS;
    const { openClient, statusOfFailure, toolOfServer, ToolListChangedNotificationSchema } =
      await loadClient();
    try {
      signal.throwIfAborted();
      const authProvider = credentials?.providerFor(name, config);
      const open = await openClient(config, {
        environment,
        directory,
        limitMs,
        signal,
        authProvider,
      });
      const { client } = open;
      server.open = open;
      const list = async () => {
        const found = await listTools(client, limitMs, signal);
        server.tools = found.map((tool) => toolOfServer(name, tool, client, limitMs));
      };
      await list();
      client.setNotificationHandler(ToolListChangedNotificationSchema, list);
      client.onclose = () => {
        server.tools = [];
        settle({ status: "failed", error: "The server ended the connection." });
      };
      return settle({ status: "connected" });
    } catch (error) {
      await close(server);
      return signal.aborted ? server.status : settle(await statusOfFailure(error, config));
    }
  }

  return {
    /** Adds a server or replaces it, and returns once it is connected or can't be. */
    add: start,

    async connect(name: string) {
      const server = servers.get(name);
      return server && start(name, { ...server.config, enabled: true });
    },

    /** Drops the connection and the tools. The entry stays, to be connected again. */
    async disconnect(name: string) {
      const server = servers.get(name);
      if (!server) return false;
      await end(server);
      server.status = { status: "disabled" };
      return true;
    },

    configOf: (name: string) => servers.get(name)?.config,

    status: (): Record<string, McpStatus> =>
      Object.fromEntries([...servers].map(([name, { status }]) => [name, status])),

    tools: (): Tool[] => [...servers.values()].flatMap(({ tools }) => tools),

    async dispose() {
      const all = [...servers.values()];
      servers.clear();
      await Promise.all(all.map(end));
    },
  };
}

async function listTools(client: Client, timeout: number, signal: AbortSignal) {
  const tools: McpTool[] = [];
  if (!client.getServerCapabilities()?.tools) return tools;
  const { ListToolsResultSchema } = await loadClient();
  let cursor: string | undefined;
  do {
    const page = await client.request(
      { method: "tools/list", params: cursor ? { cursor } : {} },
      ListToolsResultSchema,
      { timeout, signal },
    );
    tools.push(...page.tools);
    // A server that names the same page again would never end.
    cursor = page.nextCursor === cursor ? undefined : page.nextCursor;
  } while (cursor);
  return tools;
}
