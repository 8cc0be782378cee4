// Sends requests to the engines over kept-alive connections, and streams their responses.
import { pipeline, Readable } from "node:stream";
import { constants, createBrotliDecompress, createUnzip } from "node:zlib";
import type { Dispatcher } from "undici";
import { contentOf, createResponse } from "../http/answers.ts";
import type { HttpResponse } from "../http/messages.ts";
import { patientClients } from "../http/patient.ts";

/** `headers` alternates names and values. */
type EngineRequest = {
  origin: string;
  path: string;
  method: string;
  headers: string[];
  body: Uint8Array | undefined;
};

/** Returns the response, decompressed. Its body is read from the engine with backpressure. */
export async function exchange(request: EngineRequest, signal: AbortSignal): Promise<HttpResponse> {
  const { engines } = await patientClients();
  return new Promise((answered, failed) => {
    /** Chunks that arrive before the response is returned. */
    const early: Buffer[] = [];
    let isWhole = false;
    let body: Readable | undefined;
    engines.dispatch(request, {
      onRequestStart(controller) {
        const leave = () => controller.abort(signal.reason);
        if (signal.aborted) leave();
        else signal.addEventListener("abort", leave);
      },
      onResponseStart(controller, status, headers) {
        if (status < 200) return;
        // By the next microtask a short response has fully arrived, and needs no stream.
        queueMicrotask(() => {
          if (!isWhole) body = bodyFrom(controller, early);
          answered(answerOf(status, headers, body ?? Buffer.concat(early)));
        });
      },
      onResponseData(controller, chunk) {
        if (!body) early.push(chunk);
        else if (!body.push(chunk)) controller.pause();
      },
      onResponseEnd() {
        isWhole = true;
        body?.push(null);
      },
      onResponseError: (_, error) => (body ? body.destroy(error) : failed(error)),
    });
  });
}

/**
 * A GET whose body is read whole. `fetch` would copy every byte three times, which for a list of
 * thousands of chats takes longer than all the server's other work on it.
 */
export async function getWhole(address: URL, headers: Headers) {
  const { origin, pathname, search } = address;
  const request = { origin, path: pathname + search, method: "GET", body: undefined };
  // Not `AbortSignal.timeout`, which would keep the response in memory until the time is up.
  const limit = new AbortController();
  const giveUp = () => limit.abort(new Error("The engine did not respond in time."));
  const timer = setTimeout(giveUp, WHOLE_LIMIT_MS).unref();
  try {
    const response = await exchange({ ...request, headers: [...headers].flat() }, limit.signal);
    const content = contentOf(response) as Body;
    const chunks = content instanceof Readable ? await content.toArray() : [content];
    return { response, bytes: Buffer.concat(chunks) };
  } finally {
    clearTimeout(timer);
  }
}

/** As long as `fetch` waits for a response. */
const WHOLE_LIMIT_MS = 300_000;

/** A stream of the chunks that have already arrived, followed by the rest. */
function bodyFrom(controller: Dispatcher.DispatchController, early: readonly Buffer[]): Readable {
  const body = new Readable({
    read: () => controller.resume(),
    destroy(error, done) {
      if (!this.readableEnded) controller.abort(error ?? new Error("Nobody reads on."));
      done(error);
    },
  });
  for (const chunk of early) body.push(chunk);
  return body;
}

/** The member sees their words sent only after it, and a refusal comes within milliseconds. */
const REFUSAL_MS = 150;
const REFUSED = [400, 404];

/** Resolves once the engine has the request: to its response if that refuses it soon, else to nothing. */
export async function handOver(request: EngineRequest): Promise<HttpResponse | undefined> {
  const { engines } = await patientClients();
  return new Promise((taken, failed) => {
    let isSent = false;
    let refusal: [status: number, headers: ReceivedHeaders] | undefined;
    const pieces: Buffer[] = [];
    engines.dispatch(request, {
      onRequestStart() {},
      onRequestSent() {
        isSent = true;
        setTimeout(() => taken(undefined), REFUSAL_MS);
      },
      onResponseStart(_, status, headers) {
        if (REFUSED.includes(status)) refusal = [status, headers];
      },
      onResponseData(_, piece) {
        if (refusal) pieces.push(piece);
      },
      onResponseEnd: () => taken(refusal && answerOf(...refusal, Buffer.concat(pieces))),
      onResponseError(_, error) {
        if (isSent) console.warn("[engine-proxy] a command's connection broke:", error.message);
        else failed(error);
      },
    });
  });
}

type ReceivedHeaders = Record<string, string | string[] | undefined>;
type Body = Readable | Buffer<ArrayBuffer>;

/** Hop-by-hop headers, which describe only the connection to the engine. */
const CONNECTION_HEADERS = ["connection", "keep-alive", "transfer-encoding"];
const PACKING_HEADERS = ["content-encoding", "content-length"];

function answerOf(status: number, headers: ReceivedHeaders, body: Body): HttpResponse {
  // Some engines compress a response although they are asked not to.
  const decoder = decoderOf(headers["content-encoding"]);
  const packed = body instanceof Readable ? body : [body];
  // A failure on either side destroys both, so the stream's reader sees it.
  const content = decoder ? pipeline(packed, decoder, () => {}) : body;
  const answer = createResponse({ status, headers, content });
  for (const name of CONNECTION_HEADERS) answer.headers.delete(name);
  if (decoder) for (const name of PACKING_HEADERS) answer.headers.delete(name);
  return answer;
}

// The flush mode makes the decoder accept an empty body, as in the response to HEAD.
function decoderOf(encoding: string | string[] | undefined) {
  if (encoding === "br") {
    return createBrotliDecompress({ finishFlush: constants.BROTLI_OPERATION_FLUSH });
  }
  const isZlib = encoding === "gzip" || encoding === "x-gzip" || encoding === "deflate";
  return isZlib ? createUnzip({ finishFlush: constants.Z_SYNC_FLUSH }) : undefined;
}
