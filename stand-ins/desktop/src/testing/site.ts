// A web site on loopback that remembers what it was asked for.
import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";

/**
 * "/to?URL" redirects, "/never" doesn't answer, "/field" is a text field and "/cookie" sets a cookie.
 * Any other page shows the cookies it was sent.
 */
export async function startSite() {
  const asked: string[] = [];
  const server = createServer(({ url = "", headers }, response) => {
    asked.push(url);
    if (url === "/never") return;
    if (url === "/field") return void response.end("<!doctype html><input autofocus>");
    if (url === "/cookie") response.setHeader("set-cookie", "tea=green; Path=/");
    if (url.startsWith("/to?")) response.writeHead(302, { location: url.slice(4) });
    else response.setHeader("content-type", "text/html");
    response.end(`<title>${url}</title>${headers.cookie ?? "no cookie"}`);
  });
  await once(server.listen(0, "127.0.0.1"), "listening");
  return {
    asked,
    address: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    stop: () => server.close().closeAllConnections(),
  };
}
