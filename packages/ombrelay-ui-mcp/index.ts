// An MCP server on standard streams that lets an agent drive the running app's window through its
// UI-control bridge. A tool for developers; it is never shipped.
import { McpServer } from "@modelcontextprotocol/sdk/server/mcp.js";
import { StdioServerTransport } from "@modelcontextprotocol/sdk/server/stdio.js";
import { environmentValue } from "@ombrelay/foundation/process/environment-values";
import * as z from "zod";
import { callBridge } from "./bridge-client.ts";

const request = z.looseObject({
  id: z.string().describe("The id of something the window offers, as ui_context lists it."),
});
const action = z.object({
  actionId: z.string().describe("The id of an action, as ui_actions lists it."),
  args: z.record(z.string(), z.unknown()).optional().describe("The action's arguments."),
});

/** One tool for each route of the bridge. A route with a body is a POST. */
const TOOLS = [
  { route: "health", description: "Check that the app is running and reachable." },
  { route: "snapshot", description: "Read what the window shows now." },
  { route: "actions", description: "List the actions that the window can run now." },
  { route: "context", description: "Read where the member is, and what can be asked there." },
  { route: "query", description: "Ask the window something. Changes nothing.", body: request },
  { route: "command", description: "Give the window a command.", body: request },
  { route: "execute", description: "Run one of the window's actions.", body: action },
];

const discoveryFile = environmentValue(process.env, "OMBRELAY_UI_CONTROL_DISCOVERY");
const server = new McpServer({ name: "ombrelay-ui", version: "0.1.0" });

for (const { route, description, body } of TOOLS) {
  server.registerTool(
    `ui_${route}`,
    { description, inputSchema: body ?? z.object({}) },
    async (input: object, { signal }: { signal: AbortSignal }) => {
      const call = { route, body: body && input, signal };
      const { text, isError } = await callBridge(discoveryFile, call);
      return { content: [{ type: "text" as const, text }], isError };
    },
  );
}

await server.connect(new StdioServerTransport());
