// The JSON-RPC messages that list an MCP server's tools, over either transport.
import { isRecord } from "@ombrelay/foundation/values/plain-object";

export const ANSWER_TIMEOUT_MS = 15_000;
/** Longer than any real list of tools. A server that sends more is treated as broken. */
export const ANSWER_MAX_LENGTH = 16 * 1024 * 1024;
export const PROTOCOL_VERSION = "2025-06-18";

export const INITIALIZE = {
  jsonrpc: "2.0",
  id: 1,
  method: "initialize",
  params: {
    protocolVersion: PROTOCOL_VERSION,
    capabilities: {},
    clientInfo: { name: "brivane-plenvo", version: "1" },
  },
};
export const INITIALIZED = { jsonrpc: "2.0", method: "notifications/initialized", params: {} };
export const LIST_TOOLS = { jsonrpc: "2.0", id: 2, method: "tools/list", params: {} };

export type ListedTool = { name: string; title: string | null };

/** The tools in a response; undefined when it holds no list. */
export function toolsOf(answer: unknown): ListedTool[] | undefined {
  const result = isRecord(answer) ? answer.result : undefined;
  const tools = isRecord(result) ? result.tools : undefined;
  if (!Array.isArray(tools)) return undefined;
  return tools.flatMap((tool) => {
    const { name, title } = isRecord(tool) ? tool : {};
    if (typeof name !== "string") return [];
    return [{ name, title: typeof title === "string" ? title : null }];
  });
}
