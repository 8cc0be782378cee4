// The web site that the browser's tests visit. "localhost" and "127.0.0.1" count as two sites.
import { once } from "node:events";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";

/**
 * One block of 1 MiB that the endless response writes again and again, so a long download needs no
 * new buffers here.
 */
const BLOCK = Buffer.alloc(1024 * 1024);
/** Longer than `web_open` waits for a page. */
const SLOW_MS = 2000;

export async function startSite() {
  const pages: string[] = [];
  const server = createServer((request, response) => serve(request, response, pages));
  // Port 0 lets the system choose a free port. It is known only once the server listens, so the
  // address is read after this wait.
  await once(server.listen(0, "127.0.0.1"), "listening");
  const { port } = server.address() as AddressInfo;
  const address = `http://127.0.0.1:${port}`;
  return {
    address,
    otherSite: `http://localhost:${port}`,
    /** Returns the address at which this HTML is served from now on. */
    page: (html: string, origin = address) => `${origin}/page/${pages.push(html) - 1}`,
    stop() {
      // Closing alone would wait for requests that are still open, such as those to /never and
      // /endless.
      server.close().closeAllConnections();
    },
  };
}

/** Each number once, between dots and behind these words. */
export const numbered = (count: number, before: string) =>
  Array.from({ length: count }, (_, at) => `${before}.${at}.`).join("\n");

/**
 * The first part of the path chooses the answer. For /page/3 the second part is an index into
 * pages; an index that isn't there gives an empty page.
 */
function serve(request: IncomingMessage, response: ServerResponse, pages: string[]) {
  const { pathname, searchParams } = new URL(request.url!, "http://site");
  const [, kind, index] = pathname.split("/");
  const html = (body = "") =>
    response.setHeader("content-type", "text/html; charset=utf-8").end(`<!doctype html>${body}`);
  const name = searchParams.get("name");
  // Works for each kind of answer, and passes the name on as it came, so a test can offer "../x"
  // or turn /slow into a download.
  if (name) response.setHeader("content-disposition", `attachment; filename="${name}"`);

  switch (kind) {
    case "page":
      return html(pages[Number(index)]);
    case "file":
      return response.end("tea");
    case "log":
      return response.setHeader("content-type", "text/plain").end(numbered(3000, "Line "));
    case "manual.pdf":
      return response.setHeader("content-type", "application/pdf").end("%PDF-1.4");
    case "endless":
      // Writes the next block once the last has drained, so the response goes on until the other
      // side ends it, without piling up in memory.
      return response.on("drain", () => response.write(BLOCK)).write(BLOCK);
    case "never":
      return;
    case "slow":
      return setTimeout(() => html("<h1>Here at last</h1>"), SLOW_MS);
    case "remember":
      response.setHeader("set-cookie", "member=Ann; Max-Age=3600");
      return html(`<h1>${request.headers.cookie ?? "a stranger"}</h1>`);
    case "locked":
      if (request.headers.authorization === `Basic ${btoa("ann:tea")}`)
        return html("<h1>Inside</h1>");
      return response.writeHead(401, { "www-authenticate": 'Basic realm="pantry"' }).end();
    default:
      return response.writeHead(404).end();
  }
}
