/**
 * A small MCP server for tests, over its standard streams, which starts a program that outlives it. It
 * does without the SDK: on a busy machine, loading that takes longer than the app waits for a connector.
 */
import { spawn } from "node:child_process";
import { createInterface } from "node:readline";

const { PORT, GREETING = "Hello" } = process.env;

type Params = { protocolVersion?: string; arguments?: { name: string } };

const inputSchema = {
  type: "object",
  properties: { name: { type: "string" } },
  required: ["name"],
};

const results: Record<string, (params: Params) => object> = {
  initialize: ({ protocolVersion }) => ({
    protocolVersion,
    serverInfo: { name: "test", version: "1" },
    capabilities: { tools: {} },
  }),
  "tools/list": () => ({ tools: [{ name: "say.hello", inputSchema }] }),
  "tools/call": ({ arguments: { name } = { name: "nobody" } }) => ({
    content: [{ type: "text", text: `${GREETING} ${name}` }],
    isError: name === "nobody",
  }),
};

if (PORT) {
  const program = `require("net").connect(${PORT}, "127.0.0.1").on("error", () => {})`;
  spawn(process.execPath, ["-e", program], { stdio: "ignore" });
}
console.log("This line is no message.");
createInterface({ input: process.stdin }).on("line", (line) => {
  const { id, method, params = {} } = JSON.parse(line);
  if (id === undefined) return;
  const result = results[method]?.(params);
  const error = { code: -32601, message: "Method not found" };
  console.log(JSON.stringify({ jsonrpc: "2.0", id, ...(result ? { result } : { error }) }));
});
