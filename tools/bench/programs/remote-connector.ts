// A connector on the network: an MCP server over HTTP with one tool.
import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { StreamableHTTPServerTransport } from "@modelcontextprotocol/sdk/server/streamableHttp.js";
import { createTestServer } from "../../../stand-ins/engine/src/mcp/fixture-server.ts";

const server = createServer(async (request, response) => {
  // Without a session id generator the transport keeps no sessions, so each request gets a
  // transport and an MCP server of its own.
  const transport = new StreamableHTTPServerTransport({ sessionIdGenerator: undefined });
  await createTestServer().connect(transport);
  await transport.handleRequest(request, response);
});
// The port is chosen by the system, so the address can be read only once the server listens.
await once(server.listen(0, "127.0.0.1"), "listening");
process.once("disconnect", () => process.exit());
process.send?.(`http://127.0.0.1:${(server.address() as AddressInfo).port}/mcp`);
