// Binds the server's address, passes each request to one handler, and writes its response.
//
// Handlers work with the types of messages.ts. For speed, a request's headers, signal and body are
// built only when first read, and most responses are the light ones of answers.ts.
// Code between a handler and the listener sets headers in place (`answer.headers.set`). A response
// straight from `fetch` has read-only headers: pass it on as `new Response(answer.body, answer)`.
import { once } from "node:events";
import type { IncomingMessage, ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { Readable } from "node:stream";
import { errorCodeOf } from "@ombrelay/foundation/values/errors";
import { contentOf, HeaderList } from "./answers.ts";
import { hostInAddress } from "./host-in-address.ts";
import type { HttpRequest, HttpResponse } from "./messages.ts";

// An import would read every export, and one of them loads the runtime's whole `fetch`.
const { createServer } = process.getBuiltinModule("node:http");

export type RequestHandler = (request: HttpRequest) => HttpResponse | Promise<HttpResponse>;

type ListenerOptions = {
  hostname: string;
  port: number;
  fetch: RequestHandler;
  /** Seconds that a kept-alive connection may stay idle between requests. */
  idleTimeout?: number;
};

export type ListenerHandle = { port: number; stop(): Promise<void> };

/** Resolves once listening. When the port is taken, the system picks another. */
export async function serve(options: ListenerOptions): Promise<ListenerHandle> {
  const { hostname, port, fetch, idleTimeout } = options;
  let address = "";
  // A missing Host header is refused with an explanation, like a foreign one.
  const server = createServer({ requireHostHeader: false }, async (incoming, response) => {
    response.on("error", logResponseError);
    try {
      // A pipelined request waits for its socket: before that, a client's disconnect can't be
      // detected.
      if (!response.socket) await once(response, "socket");
      writeResponse(await fetch(new IncomingRequest(incoming, response, address)), response);
    } catch (error) {
      respondWithFailure(error, response);
    }
  });
  if (idleTimeout) server.keepAliveTimeout = idleTimeout * 1000;
  // A large upload over a slow link may take longer than Node's default of five minutes.
  server.requestTimeout = 0;

  const bind = async (asked: number) => {
    server.listen(asked, hostname);
    await once(server, "listening");
  };
  await bind(port).catch((error: unknown) => {
    // A server that has just stopped may still hold its port, which no earlier check can rule out.
    if (errorCodeOf(error) !== "EADDRINUSE") throw error;
    return bind(0);
  });
  // A connection that can't be accepted (no file handle left) must not end the process.
  server.on("error", (error) => console.error("[listener] Unhandled error:", error));

  const bound = (server.address() as AddressInfo).port;
  address = `http://${hostInAddress(hostname)}:${bound}`;
  let stopped: Promise<void> | undefined;
  return {
    port: bound,
    /** Closes all connections, also those with a request in progress. */
    stop() {
      stopped ??= new Promise((done, failed) => {
        server.close((error) => {
          if (error && errorCodeOf(error) !== "ERR_SERVER_NOT_RUNNING") failed(error);
          else done();
        });
        server.closeAllConnections();
      });
      return stopped;
    },
  };
}

/** The peer's address. Only this file sets it; loopback-only checks judge the caller by it. */
export const REMOTE_ADDRESS_HEADER = "x-ombrelay-remote-address";

/** Created for every request, so each part is built only when it is first read. */
class IncomingRequest implements HttpRequest {
  readonly #incoming: IncomingMessage;
  readonly #response: ServerResponse;
  readonly #server: string;
  #headers: Headers | undefined;
  #abort: AbortController | undefined;
  #body: ReadableStream<Uint8Array> | undefined;
  #platform: Request | undefined;

  constructor(incoming: IncomingMessage, response: ServerResponse, server: string) {
    this.#incoming = incoming;
    this.#response = response;
    this.#server = server;
  }

  get method() {
    return this.#incoming.method ?? "GET";
  }

  get url() {
    const target = this.#incoming.url ?? "/";
    // A target that isn't a path ("*", an absolute URL) is put below "/", where it matches no
    // route.
    return `${this.#server}${target.startsWith("/") ? "" : "/"}${target}`;
  }

  get headers() {
    if (this.#headers) return this.#headers;
    const { rawHeaders, socket } = this.#incoming;
    const headers = new HeaderList();
    for (let at = 0; at < rawHeaders.length; at += 2) {
      headers.append(rawHeaders[at]!, rawHeaders[at + 1]!);
    }
    headers.delete(REMOTE_ADDRESS_HEADER);
    if (socket.remoteAddress) headers.set(REMOTE_ADDRESS_HEADER, socket.remoteAddress);
    this.#headers = headers;
    return headers;
  }

  /** Fires when the client disconnects before the response is complete. */
  get signal() {
    if (this.#abort) return this.#abort.signal;
    const abort = new AbortController();
    const response = this.#response;
    whenClosed(response, () => response.writableFinished || abort.abort());
    this.#abort = abort;
    return abort.signal;
  }

  get body(): ReadableStream<Uint8Array> | null {
    if (this.#platform) return this.#platform.body;
    if (this.method === "GET" || this.method === "HEAD") return null;
    this.#body ??= ReadableStream.from(chunksOf(this.#incoming));
    return this.#body;
  }

  arrayBuffer() {
    return this.#asPlatformRequest().arrayBuffer();
  }

  formData() {
    return this.#asPlatformRequest().formData();
  }

  json() {
    return this.#asPlatformRequest().json();
  }

  text() {
    return this.#asPlatformRequest().text();
  }

  #asPlatformRequest() {
    const duplex = "half";
    const { method, headers, signal, body } = this;
    this.#platform ??= new Request(this.url, { method, headers, signal, body, duplex });
    return this.#platform;
  }
}

/**
 * If the reader stops early, the rest of the body is discarded so that the response can be sent.
 */
async function* chunksOf(incoming: IncomingMessage): AsyncGenerator<Uint8Array> {
  try {
    yield* incoming.iterator({ destroyOnReturn: false });
  } finally {
    incoming.resume();
  }
}

const LONGEST_AS_TEXT = 16 * 1024;

/** Writes a response to its end, respecting backpressure. */
function writeResponse(answer: HttpResponse, response: ServerResponse): void {
  const content = contentOf(answer);
  if (content instanceof Readable) {
    writeStream(answer, content, response);
    return;
  }
  if (content?.length) answer.headers.set("Content-Length", String(Buffer.byteLength(content)));
  if (!writeHead(answer, response)) return;
  sendBatched(() => {
    if (!isWritable(response)) return;
    // Node sends a string in one write with the headers, but a buffer in two.
    const isShort = content instanceof Buffer && content.length <= LONGEST_AS_TEXT;
    if (isShort) response.end(content.toString("latin1"), "latin1");
    else response.end(content);
  });
}

/** Responses that are waiting for the end of this turn of the event loop. */
const ready: (() => void)[] = [];

/**
 * Batches the writes: each separate one wakes the reader, which costs more than the server's own
 * work.
 */
function sendBatched(send: () => void): void {
  if (ready.push(send) > 1) return;
  setImmediate(() => {
    for (const each of ready.splice(0)) each();
  });
}

function writeStream(answer: HttpResponse, source: Readable, response: ServerResponse): void {
  // A file that shrinks while it is sent leaves some, for which the client would go on waiting.
  let missingBytes = Number(answer.headers.get("Content-Length") ?? 0);
  const isWhole = () => source.readableEnded && missingBytes <= 0;
  whenClosed(response, () => source.destroy());
  whenClosed(source, () => {
    if (isWhole() || response.closed) return;
    respondWithFailure(source.errored ?? new Error("The answer's source ended early"), response);
  });
  if (!writeHead(answer, response)) return;
  if (response.req.method === "HEAD") {
    response.end();
    return;
  }
  // Corked, so that a short response goes out in one write. An idle stream's headers are flushed
  // below.
  response.cork();
  source.on("data", (chunk) => {
    missingBytes -= chunk.length;
    if (!response.write(chunk)) source.pause();
  });
  source.once("end", () => isWhole() && response.end());
  response.on("drain", () => source.resume());
  setImmediate(() => {
    if (!isWritable(response)) return;
    if (response.writableLength === 0) response.flushHeaders();
    response.uncork();
  });
}

/** Returns false when the client has disconnected. */
function writeHead({ status, headers }: HttpResponse, response: ServerResponse): boolean {
  if (!isWritable(response)) return false;
  const lines: string[] = [];
  for (const [name, value] of headers) lines.push(name, value);
  // The window's web view would otherwise keep chats, files and keys in its cache on disk.
  if (!headers.has("cache-control")) lines.push("Cache-Control", "no-store");
  response.writeHead(status, lines);
  return true;
}

function whenClosed(stream: Readable | ServerResponse, act: () => void) {
  if (stream.closed) act();
  else stream.once("close", act);
}

const isWritable = ({ destroyed, closed, writableEnded }: ServerResponse) =>
  !destroyed && !closed && !writableEnded;

function respondWithFailure(error: unknown, response: ServerResponse): void {
  const isAbort = isConnectionAbort(error);
  if (!isAbort) console.error("[listener] Unhandled error:", error);
  if (!isWritable(response)) return;
  // Once the headers are sent, only closing the connection can tell the client that the response
  // failed.
  if (isAbort || response.headersSent) {
    response.destroy();
    return;
  }
  response.writeHead(500, { "Content-Type": "application/json" });
  response.end(JSON.stringify({ error: "internal_error" }));
}

function logResponseError(error: Error): void {
  if (errorCodeOf(error) === "ERR_STREAM_WRITE_AFTER_END") {
    console.warn("[listener] Ignored response write after end");
  } else if (!isConnectionAbort(error)) {
    console.error("[listener] Response stream error:", error);
  }
}

/** Whether an error only says that a client or an upstream went away. */
function isConnectionAbort(error: unknown): boolean {
  if (!(error instanceof Error)) return false;
  const codes = [errorCodeOf(error), errorCodeOf(error.cause)];
  if (codes[0] === "ECONNRESET" || codes.includes("UND_ERR_SOCKET")) return true;
  return error.name === "AbortError" || error.message === "terminated";
}
