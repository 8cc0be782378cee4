// The way to the engines: kept connections, and answers that stream through as they come.
import { pipeline, Readable } from "node:stream";
import { constants, createBrotliDecompress, createUnzip } from "node:zlib";
import { Agent } from "undici";
import { createStreamResponse } from "../../http/listener.ts";

/** `headers` holds names and values by turns. */
export type EngineRequest = {
  origin: string;
  path: string;
  method: string;
  headers: string[];
  body: Uint8Array | undefined;
};

/** An agent may think for an hour, so nothing times out. */
const engines = new Agent({ headersTimeout: 0, bodyTimeout: 0, allowH2: false });

/** The answer, unpacked. Its body is read from the engine only as fast as it is taken here. */
export const exchange = (request: EngineRequest, signal: AbortSignal): Promise<Response> =>
  new Promise((answered, failed) => {
    let body: Readable | undefined;
    engines.dispatch(request, {
      onRequestStart(controller) {
        const leave = () => controller.abort(signal.reason);
        if (signal.aborted) leave();
        else signal.addEventListener("abort", leave);
      },
      onResponseStart(controller, status, headers) {
        if (status < 200) return;
        body = new Readable({
          read: () => controller.resume(),
          destroy(error, done) {
            if (!this.readableEnded) controller.abort(error ?? new Error("Nobody reads on."));
            done(error);
          },
        });
        answered(answerOf(status, headers, body));
      },
      onResponseData(controller, chunk) {
        if (!body?.push(chunk)) controller.pause();
      },
      onResponseEnd: () => void body?.push(null),
      onResponseError: (_, error) => (body ? body.destroy(error) : failed(error)),
    });
  });

/** Waits until the engine has the request. Its answer is dropped. */
export const handOver = (request: EngineRequest): Promise<void> =>
  new Promise((taken, failed) => {
    let isTaken = false;
    engines.dispatch(request, {
      onRequestStart() {},
      onRequestSent() {
        isTaken = true;
        taken();
      },
      onResponseStart() {},
      onResponseData() {},
      onResponseEnd() {},
      onResponseError(_, error) {
        if (isTaken) console.warn("[engine-proxy] a command's connection broke:", error.message);
        else failed(error);
      },
    });
  });

type ReceivedHeaders = Record<string, string | string[] | undefined>;

function answerOf(status: number, received: ReceivedHeaders, body: Readable): Response {
  const headers = new Headers();
  for (const name in received) {
    // These speak of the engine's own connection.
    if (name === "connection" || name === "keep-alive" || name === "transfer-encoding") continue;
    const value = received[name];
    if (typeof value === "string") headers.append(name, value);
    else for (const one of value ?? []) headers.append(name, one);
  }
  // Some engines pack an answer although they are asked not to.
  const decoder = decoderOf(received["content-encoding"]);
  if (!decoder) return createStreamResponse({ status, headers, stream: body });
  headers.delete("content-encoding");
  headers.delete("content-length");
  // A failure on either side destroys both, and whoever reads the stream learns of it.
  const stream = pipeline(body, decoder, () => {});
  return createStreamResponse({ status, headers, stream });
}

// What has come is handed on at once, and an answer without a body (to HEAD) is no broken one.
function decoderOf(encoding: string | string[] | undefined) {
  if (encoding === "br") {
    return createBrotliDecompress({ finishFlush: constants.BROTLI_OPERATION_FLUSH });
  }
  const isZlib = encoding === "gzip" || encoding === "x-gzip" || encoding === "deflate";
  return isZlib ? createUnzip({ finishFlush: constants.Z_SYNC_FLUSH }) : undefined;
}
