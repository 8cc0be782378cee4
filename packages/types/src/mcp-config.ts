/** One MCP server in the engine's configuration. Fields not listed here are passed through. */
export type McpConfig = (LocalMcpConfig | RemoteMcpConfig) & {
  /** False switches the server off; left out, it is on. */
  enabled?: boolean;
  /** How long the engine waits for a response, in milliseconds. */
  timeout?: number;
  [field: string]: unknown;
};

/** A program that the engine starts and speaks to over its standard streams. */
type LocalMcpConfig = {
  type: "local";
  command: string[];
  environment?: Record<string, string>;
};

type RemoteMcpConfig = {
  type: "remote";
  url: string;
  headers?: Record<string, string>;
  /** False: no sign-in. Left out: the engine asks the server. */
  oauth?: false | Record<string, unknown>;
};
