/** The test server over HTTP, behind the MCP library's example OAuth provider. */
import { once } from "node:events";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { DemoInMemoryAuthProvider } from "@modelcontextprotocol/sdk/examples/server/demoInMemoryOAuthProvider.js";
import { requireBearerAuth } from "@modelcontextprotocol/sdk/server/auth/middleware/bearerAuth.js";
import { mcpAuthRouter } from "@modelcontextprotocol/sdk/server/auth/router.js";
import { createMcpExpressApp } from "@modelcontextprotocol/sdk/server/express.js";
import { StreamableHTTPServerTransport } from "@modelcontextprotocol/sdk/server/streamableHttp.js";
import { createTestServer } from "./fixture-server.ts";

/**
 * Resolves once the server listens. The caller has to call stop, or the open port keeps the
 * process alive.
 */
export async function startOAuthServer({ refusesReturnAddress = false } = {}) {
  const app = createMcpExpressApp();
  const server = createServer(app);
  // The port must be known before the routes are added, since the issuer's address contains it.
  await once(server.listen(0, "127.0.0.1"), "listening");
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;

  const provider = new DemoInMemoryAuthProvider();
  // Registers each client with another return address than the one it sent, so a sign-in that
  // names its own address doesn't match its registration.
  if (refusesReturnAddress) {
    const { clientsStore } = provider;
    const register = clientsStore.registerClient.bind(clientsStore);
    clientsStore.registerClient = (client) =>
      register({ ...client, redirect_uris: ["https://example.com/"] });
  }
  // Stands before the token check, because a client has no token yet while it registers and signs
  // in. What comes after the check needs one.
  app.use(mcpAuthRouter({ provider, issuerUrl: new URL(origin) }));
  app.use(requireBearerAuth({ verifier: provider }));
  app.use(async (request: IncomingMessage & { body?: unknown }, response: ServerResponse) => {
    const transport = new StreamableHTTPServerTransport({ sessionIdGenerator: undefined });
    await createTestServer().connect(transport);
    // The app has already read and parsed the request's stream, so the body is handed over.
    await transport.handleRequest(request, response, request.body);
  });

  return { url: `${origin}/mcp`, stop: () => server.close().closeAllConnections() };
}
