/** A small MCP server for tests, over its standard streams. It starts a program that outlives it. */
import { spawn } from "node:child_process";
import { McpServer } from "@modelcontextprotocol/sdk/server/mcp.js";
import { StdioServerTransport } from "@modelcontextprotocol/sdk/server/stdio.js";
import { z } from "zod";

const { PORT, GREETING } = process.env;

export function createTestServer() {
  const server = new McpServer({ name: "test", version: "1" });
  server.registerTool("say.hello", { inputSchema: { name: z.string() } }, ({ name }) => ({
    content: [{ type: "text", text: `${GREETING ?? "Hello"} ${name}` }],
    isError: name === "nobody",
  }));
  return server;
}

if (import.meta.main) {
  const program = `require("net").connect(${PORT}, "127.0.0.1").on("error", () => {})`;
  spawn(process.execPath, ["-e", program], { stdio: "ignore" });
  console.log("This line is no message.");
  await createTestServer().connect(new StdioServerTransport());
}
