// The proxy that most Node servers take, set up as well as it can be. It is plain JavaScript,
// since loading TypeScript would add to the memory that the server is compared with.
import { Agent, createServer } from "node:http";
import httpProxy from "http-proxy";

const proxy = httpProxy.createProxyServer({
  target: `http://127.0.0.1:${process.argv[2]}`,
  agent: new Agent({ keepAlive: true }),
});
const server = createServer((request, response) => proxy.web(request, response));
server.keepAliveTimeout = 120_000;
server.listen(Number(process.argv[3]), "127.0.0.1");
process.once("disconnect", () => process.exit());
