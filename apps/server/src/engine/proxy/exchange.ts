// The way to the engines: kept connections, and answers that stream through as they come.
import { pipeline, Readable } from "node:stream";
import { constants, createBrotliDecompress, createUnzip } from "node:zlib";
import type { Dispatcher } from "undici";
import { createResponse } from "../../core/http/answers.ts";
import type { HttpResponse } from "../../core/http/messages.ts";
import { patientClients } from "../../core/http/patient.ts";

/** `headers` holds names and values by turns. */
type EngineRequest = {
  origin: string;
  path: string;
  method: string;
  headers: string[];
  body: Uint8Array | undefined;
};

/** The answer, unpacked. Its body is read from the engine only as fast as it is taken here. */
export async function exchange(request: EngineRequest, signal: AbortSignal): Promise<HttpResponse> {
  const { engines } = await patientClients();
  return new Promise((answered, failed) => {
    /** What comes before anybody can read it. */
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
        // By then a short answer is here as a whole, which spares it the stream.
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

/** The rest of an answer as it comes, after what has come already. */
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

/** Waits until the engine has the request. Its answer is dropped. */
export async function handOver(request: EngineRequest): Promise<void> {
  const { engines } = await patientClients();
  return new Promise((taken, failed) => {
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
}

type ReceivedHeaders = Record<string, string | string[] | undefined>;
type Body = Readable | Buffer<ArrayBuffer>;

/** They speak of the engine's own connection. */
const CONNECTION_HEADERS = ["connection", "keep-alive", "transfer-encoding"];
const PACKING_HEADERS = ["content-encoding", "content-length"];

function answerOf(status: number, headers: ReceivedHeaders, body: Body): HttpResponse {
  // Some engines pack an answer although they are asked not to.
  const decoder = decoderOf(headers["content-encoding"]);
  const packed = body instanceof Readable ? body : [body];
  // A failure on either side destroys both, and whoever reads the stream learns of it.
  const content = decoder ? pipeline(packed, decoder, () => {}) : body;
  const answer = createResponse({ status, headers, content });
  for (const name of CONNECTION_HEADERS) answer.headers.delete(name);
  if (decoder) for (const name of PACKING_HEADERS) answer.headers.delete(name);
  return answer;
}

// What has come is handed on at once, and an answer without a body (to HEAD) is no broken one.
function decoderOf(encoding: string | string[] | undefined) {
  if (encoding === "br") {
    return createBrotliDecompress({ finishFlush: constants.BROTLI_OPERATION_FLUSH });
  }
  const isZlib = encoding === "gzip" || encoding === "x-gzip" || encoding === "deflate";
  return isZlib ? createUnzip({ finishFlush: constants.Z_SYNC_FLUSH }) : undefined;
}
