/** A small MCP server for tests, for a transport of the SDK's. */
import { McpServer } from "@modelcontextprotocol/sdk/server/mcp.js";
import { z } from "zod";

export function createTestServer() {
  const server = new McpServer({ name: "test", version: "1" });
  server.registerTool("say.hello", { inputSchema: { name: z.string() } }, ({ name }) => ({
    content: [{ type: "text", text: `Hello ${name}` }],
    isError: name === "nobody",
  }));
  return server;
}
