// A member's local connector: an MCP server with one tool, over its standard streams.
import { StdioServerTransport } from "@modelcontextprotocol/sdk/server/stdio.js";
import { createTestServer } from "../../../stand-ins/engine/src/mcp/fixture-server.ts";

await createTestServer().connect(new StdioServerTransport());
