/** The HTTP server: authentication, responses and errors. */
import {
  createServer,
  type IncomingMessage,
  type RequestListener,
  type ServerResponse,
} from "node:http";
import type { AddressInfo } from "node:net";
import type { Duplex } from "node:stream";
import { setTimeout as pause } from "node:timers/promises";
import type { Faults } from "../faults.ts";
import { Failure, messageOf } from "./failure.ts";
import { type Credentials, folderOf, isAuthorized, readBody } from "./request.ts";
import { findRoute, type Route } from "./routing.ts";

type Needs = {
  routes: Route[];
  /** Takes a WebSocket's opening request, or refuses it by throwing. */
  upgrade(request: IncomingMessage, socket: Duplex, head: Buffer, url: URL): Promise<void>;
  credentials: Credentials;
  /** Origins whose pages may call; "*" for all. */
  cors: string[];
  workingFolder: string;
  faults: Faults;
};

export function createHttpServer(needs: Needs) {
  const { routes, credentials, cors, workingFolder, faults } = needs;
  // The time for `starting` runs from here, when the server is created, not from when it listens.
  const startedAt = Date.now();
  // Without `times` the faults never run out.
  let faultsLeft = faults.times ?? Number.POSITIVE_INFINITY;

  /** Responds in the engine's place when a fault is switched on. */
  async function misbehaves(pathname: string, response: ServerResponse) {
    // This fault ignores `only` and doesn't count towards `times`.
    if (Date.now() - startedAt < (faults.starting ?? 0)) return fault(response, 503);
    if (faultsLeft <= 0 || !pathname.startsWith(faults.only ?? "")) return false;
    // Counted before the pause, so calls that arrive during it see the lower number. With
    // `times=1`, a second call goes through normally while the first still waits.
    faultsLeft -= 1;
    if (faults.slow) await pause(faults.slow);
    if (faults.status) return fault(response, faults.status);
    if (faults["not-json"]) response.writeHead(200).end("<html>No JSON here.</html>");
    // `slow` alone has sent nothing by now, so this is false and the normal answer follows the
    // wait.
    return response.headersSent;
  }

  async function answer(request: IncomingMessage, response: ServerResponse) {
    // Comes before the credentials are checked, so that a page from an allowed origin can read a
    // refusal too.
    allowOrigin(request, response, cors);
    // Browsers send preflight requests without credentials, so these have to be answered before
    // the check.
    if (request.method === "OPTIONS") return void response.writeHead(204).end();
    if (!isAuthorized(request.headers, credentials)) {
      response.setHeader("www-authenticate", 'Basic realm="engine"');
      throw unauthorized();
    }
    const url = addressOf(request);
    // Faults replace the route, not the check before it: a call with wrong credentials gets 401
    // and uses up none of them, unlike one whose path doesn't exist.
    if (await misbehaves(url.pathname, response)) return;

    const route = findRoute(routes, request.method ?? "GET", url.pathname);
    if (!route)
      throw new Failure(404, "NotFoundError", `There is no ${request.method} ${url.pathname}.`);
    const result = await route.handler({
      param: (at) => route.params[at] ?? "",
      query: url.searchParams,
      directory: folderOf(url, request.headers) ?? workingFolder,
      // Read only when the handler asks for it, so a route without a body never waits for one. The
      // stream can be read just once.
      body: () => readBody(request),
      request,
      response,
    });
    // Callers treat an empty success as a broken response.
    if (!response.headersSent) sendJson(response, 200, result ?? true);
  }

  const listener: RequestListener = (request, response) => {
    // Node ignores the promise of a listener, so a rejection has to be caught here or it would go
    // unhandled.
    answer(request, response).catch((error) => fail(response, error));
  };
  // Zero switches off Node's limit on the time a request may take to arrive.
  const server = createServer({ requestTimeout: 0 }, listener);

  // Upgrades don't pass through `answer`, so the credentials are checked here again. Faults and
  // allowed origins play no part.
  server.on("upgrade", async (request: IncomingMessage, socket: Duplex, head: Buffer) => {
    // An "error" event that nobody listens for would be thrown and could end the process.
    socket.on("error", () => socket.destroy());
    try {
      if (!isAuthorized(request.headers, credentials)) throw unauthorized();
      await needs.upgrade(request, socket, head, addressOf(request));
    } catch (error) {
      const status = error instanceof Failure ? error.status : 500;
      // There is no response object for an upgrade, so the refusal is written to the socket by
      // hand, for example as "HTTP/1.1 404 Refused".
      socket.end(`HTTP/1.1 ${status} Refused\r\nconnection: close\r\ncontent-length: 0\r\n\r\n`);
    }
  });

  return {
    async listen(port: number, hostname: string) {
      const ready = Promise.withResolvers<void>();
      // A port that is taken is reported as an "error" event, which makes `listen` reject instead
      // of waiting forever.
      server.once("error", ready.reject).listen(port, hostname, ready.resolve);
      await ready.promise;
      const { port: bound } = server.address() as AddressInfo;
      return `http://${hostname.includes(":") ? `[${hostname}]` : hostname}:${bound}`;
    },
    async close() {
      const closed = Promise.withResolvers<void>();
      server.close(() => closed.resolve());
      // `close` waits for open connections, and an event stream could stay open for good, so they
      // are cut.
      server.closeAllConnections();
      await closed.promise;
    },
  };
}

const unauthorized = () =>
  new Failure(401, "UnauthorizedError", "The engine's credentials are missing or wrong.");

/**
 * `request.url` holds only path and query, but `URL` needs a full address. The host is a filler
 * that nothing here reads.
 */
const addressOf = (request: IncomingMessage) => new URL(`http://engine${request.url}`);

function sendJson(response: ServerResponse, status: number, value: unknown) {
  const text = JSON.stringify(value);
  response.writeHead(status, { "content-type": "application/json" }).end(text);
}

function fail(response: ServerResponse, error: unknown) {
  const failure = error instanceof Failure ? error : undefined;
  // A `Failure` is an expected refusal and isn't logged. Any other error is, and the caller gets
  // it as a 500.
  if (!failure) console.error("A request failed:", error);
  // The status can't be changed any more. Breaking the connection at least shows the caller that
  // the response is incomplete.
  if (response.headersSent) return void response.destroy();
  const name = failure?.name ?? "UnknownError";
  sendJson(response, failure?.status ?? 500, { name, data: { message: messageOf(error) } });
}

function allowOrigin(request: IncomingMessage, response: ServerResponse, cors: string[]) {
  const { origin } = request.headers;
  // Without these headers the request is still handled, but a browser keeps the response from the
  // page.
  if (!origin || !(cors.includes("*") || cors.includes(origin))) return;
  response.setHeader("access-control-allow-origin", origin);
  // The header above names the caller's own origin, so a cache must not reuse the response for
  // another one.
  response.setHeader("vary", "origin");
  if (request.method !== "OPTIONS") return;
  const headers = request.headers["access-control-request-headers"] ?? "";
  response.setHeader("access-control-allow-headers", headers);
  response.setHeader("access-control-allow-methods", "GET, HEAD, POST, PUT, PATCH, DELETE");
}

function fault(response: ServerResponse, status: number) {
  sendJson(response, status, { name: "FaultError", data: { message: "As asked." } });
  // Lets `misbehaves` pass the result straight on as its sign that the response is done.
  return true;
}
