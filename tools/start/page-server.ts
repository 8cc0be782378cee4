// Serves the window's page on the loopback interface.
import { once } from "node:events";
import { readFile, writeFile } from "node:fs/promises";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { extname, join } from "node:path";
import { buildPage } from "page-stand-in";

const TYPES: Record<string, string> = {
  ".html": "text/html; charset=utf-8",
  ".js": "text/javascript; charset=utf-8",
  ".css": "text/css; charset=utf-8",
  ".png": "image/png",
  ".woff2": "font/woff2",
};

/** It listens at once and holds requests until the page is bundled, so the app can start meanwhile. */
export async function startPageServer(data: string) {
  const built = buildPage();
  const files = built.catch(() => undefined); // whoever awaits `built` reports its failure
  const server = createServer(async (request, response) => {
    const name = URL.parse(request.url ?? "", "http://page")?.pathname.slice(1) ?? "";
    const bytes = (await files)?.get(name);
    if (!bytes) return void response.writeHead(404).end();
    const type = TYPES[extname(name)] ?? "application/octet-stream";
    response.writeHead(200, { "content-type": type, "cache-control": "no-store" }).end(bytes);
  });

  // The page's local storage belongs to its origin, so a data folder keeps its port where it can.
  const portFile = join(data, "page-port");
  const listen = async (port: number) => once(server.listen(port, "127.0.0.1"), "listening");
  const kept = Number(await readFile(portFile, "utf8").catch(() => 0));
  await listen(kept).catch(() => listen(0));
  const { port } = server.address() as AddressInfo;
  if (!kept) await writeFile(portFile, String(port));

  return {
    url: `http://127.0.0.1:${port}/index.html`,
    built,
    async stop() {
      const closed = once(server.close(), "close");
      server.closeAllConnections();
      await closed;
    },
  };
}
