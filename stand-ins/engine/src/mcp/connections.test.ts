/*
 * Runs the connections against servers that really listen or run as processes, so that transports,
 * status and tools are tested together. Each test starts a server, adds it under a name and looks
 * at the status that the add resolves to. Where the connection succeeds, a tool is then called
 * through the list of tools, the way the engine would do it. The HTTP servers end with their test,
 * while the local one is ended by the disconnect under test.
 */
import assert from "node:assert/strict";
import { once } from "node:events";
import { createServer as createHttpServer, type RequestListener } from "node:http";
import { type AddressInfo, createServer, type Server, type Socket } from "node:net";
import { type TestContext, test } from "node:test";
import { fileURLToPath } from "node:url";
import { SSEServerTransport } from "@modelcontextprotocol/sdk/server/sse.js";
import { StreamableHTTPServerTransport } from "@modelcontextprotocol/sdk/server/streamableHttp.js";
import { createTestContext } from "../tools/fixture-context.ts";
import { createMcpConnections } from "./connections.ts";
import { createTestServer } from "./fixture-server.ts";

/**
 * Port 0 lets the system pick a free port, so tests that run side by side don't collide.
 */
async function listen(server: Server) {
  await once(server.listen(0, "127.0.0.1"), "listening");
  return (server.address() as AddressInfo).port;
}

/**
 * Open streams would keep a plain close from finishing, so the connections are cut first.
 */
async function serve(t: TestContext, answer: RequestListener) {
  const server = createHttpServer(answer);
  t.after(() => {
    server.closeAllConnections();
    server.close();
  });
  return `http://127.0.0.1:${await listen(server)}/mcp`;
}

const connections = () => createMcpConnections({ environment: process.env });

// The fixture program starts a second program, which connects to the watcher. That socket shows
// from outside whether the second program still runs.
test("a local server's tools are offered and called, and it ends with all it started", async () => {
  const watcher = createServer();
  const PORT = `${await listen(watcher)}`;
  const mcp = connections();
  const command = [
    process.execPath,
    fileURLToPath(new URL("./fixture-program.ts", import.meta.url)),
  ];
  const added = mcp.add("my.own", {
    type: "local",
    command,
    environment: { PORT, GREETING: "Hej" },
  });
  // Awaited before the add is, since the connection may arrive while the handshake is still under
  // way and would then be missed.
  const [child] = (await once(watcher, "connection")) as [Socket];
  // A killed program may reset its socket, and an error event without a listener would fail the
  // test. Reading on lets the socket get to its close.
  child.on("error", () => {}).resume();
  assert.deepEqual(await added, { status: "connected" });

  const [hello] = mcp.tools();
  const { context, asked } = createTestContext();
  // Both dots are replaced: "my.own" and "say.hello" give "my_own_say_hello".
  assert.equal(hello?.name, "my_own_say_hello");
  assert.equal((await hello.run({ name: "Ada" }, context)).output, "Hej Ada");
  assert.equal(asked[0]?.permission, "my_own_say_hello");
  // The fixture marks the answer for "nobody" as an error, which the tool turns into a rejection
  // with the answer's text.
  await assert.rejects(hello.run({ name: "nobody" }, context), /Hej nobody/);

  // Listens before the disconnect, as the socket may close while that is still running.
  const gone = once(child, "close");
  await mcp.disconnect("my.own");
  await gone;
  assert.deepEqual([mcp.tools(), mcp.status()], [[], { "my.own": { status: "disabled" } }]);
  watcher.close();
});

// What the program wrote before it exited has to end up in the status.
test("a local server that can't start tells why", async () => {
  const program = 'console.error("no such package"); process.exit(1)';
  const command = [process.execPath, "-e", program];
  const status = await connections().add("broken", { type: "local", command });
  assert.equal(status.status, "failed");
  assert.match("error" in status ? status.error : "", /no such package/);
});

test("a remote server is reached by today's way and by the older one", async (t) => {
  // Without session ids each request stands alone, so each gets a transport and a server of its
  // own.
  const today = await serve(t, async (request, response) => {
    const transport = new StreamableHTTPServerTransport({ sessionIdGenerator: undefined });
    await createTestServer().connect(transport);
    await transport.handleRequest(request, response);
  });
  let older: SSEServerTransport;
  // The POST to /mcp is refused with 405, which sends the client to the older way: a GET opens the
  // stream, and later messages are posted to /messages.
  const before = await serve(t, async (request, response) => {
    if (request.method === "GET") {
      older = new SSEServerTransport("/messages", response);
      await createTestServer().connect(older);
    } else if (request.url === "/mcp") response.writeHead(405).end();
    else await older.handlePostMessage(request, response);
  });
  const mcp = connections();
  // Both rounds use the name "far", so the second add also replaces a live connection.
  for (const url of [today, before]) {
    assert.deepEqual(await mcp.add("far", { type: "remote", url }), { status: "connected" });
    const answer = await mcp.tools()[0]?.run({ name: "Ada" }, createTestContext().context);
    assert.equal(answer?.output, "Hello Ada");
  }
  await mcp.dispose();
});

// Without the oauth setting, the client looks for sign-in metadata and gets 404. Finding none
// still counts as being able to sign in, hence "needs_auth", which carries no error text.
for (const { oauth, status, error } of [
  { oauth: false, status: "failed", error: /HTTP 401: .*token expired/ },
  { oauth: undefined, status: "needs_auth", error: /^$/ },
] as const) {
  test(`a refused token with oauth ${oauth} is reported as "${status}"`, async (t) => {
    const url = await serve(t, (request, response) => {
      response.writeHead(request.method === "POST" ? 401 : 404).end("token expired");
    });
    const found = await connections().add("far", { type: "remote", url, oauth });
    assert.equal(found.status, status);
    assert.match("error" in found ? found.error : "", error);
  });
}
