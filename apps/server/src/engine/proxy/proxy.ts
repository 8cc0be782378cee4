// Forwards a request to a workspace's engine and hands its answer through as it comes.
import { pipeline, Readable } from "node:stream";
import { constants, createBrotliDecompress, createUnzip } from "node:zlib";
import { Agent, type Dispatcher } from "undici";
import { isMemberRequest, MEMBER_HEADER } from "../../desktop-slots/member-request.ts";
import { REQUEST_BODY_MAX_BYTES_PROXY, readBoundedBody } from "../../http/bodies.ts";
import { ApiError, jsonResponse, type RequestCall } from "../../http/errors.ts";
import { createStreamResponse } from "../../http/listener.ts";
import type { ServerConfig } from "../../start/server-config.ts";
import type { WorkspaceInfo } from "../../workspaces/workspace-info.ts";
import {
  DIRECTORY_HEADER,
  engineOrigin,
  percentEncoded,
  resolveWorkspaceOpencodeConnection,
} from "../api/addresses.ts";
import { resolveOpencodeDirectory } from "../api/engine-folder.ts";
import {
  confineOpencodeRequest,
  heldOpencodeDirectories,
  normalizeOpencodeProxyPath,
  proxySegments,
  setsSessionPermission,
} from "./gates.ts";
import { engineFailureType, engineRouteOf, readEngineError } from "./route-labels.ts";

/** A workspace named by a request's path, and the rest of the path as sent. */
export type Mount = { workspaceId: string; restPath: string };

/** "/workspace/ID/opencode" and everything below it. */
export function parseWorkspaceOpencodeMount(path: string): Mount | undefined {
  const mount = mountAt("/workspace/", path);
  return mount && /^\/opencode(?:\/|$)/.test(mount.restPath) ? mount : undefined;
}

/** "/w/ID" and everything below it. */
export const parseWorkspaceMount = (path: string): Mount | undefined => mountAt("/w/", path);

function mountAt(prefix: string, path: string): Mount | undefined {
  if (!path.startsWith(prefix)) return undefined;
  const [id = ""] = path.slice(prefix.length).split("/", 1);
  try {
    const workspaceId = decodeURIComponent(id);
    const restPath = path.slice(prefix.length + id.length) || "/";
    return workspaceId.trim() ? { workspaceId, restPath } : undefined;
  } catch {
    return undefined; // what doesn't decode names nothing
  }
}

type ProxyInput = {
  config: ServerConfig;
  request: Request;
  url: URL;
  /** None when the server has none. */
  workspace: WorkspaceInfo | undefined;
  /** The mount's rest; when absent, the request's path. */
  proxyPath?: string;
  call: RequestCall;
};

/** Forwards a request that has passed the gates. */
export async function proxyOpencodeRequest({
  config,
  request,
  url,
  workspace,
  proxyPath = url.pathname,
  call,
}: ProxyInput): Promise<Response> {
  const engine = workspace && resolveWorkspaceOpencodeConnection(config, workspace);
  if (!workspace || !engine?.baseUrl) {
    const message = "OpenCode base URL is missing for this workspace";
    throw new ApiError(400, "opencode_unconfigured", message);
  }
  if (call.route?.endsWith("/*")) {
    call.route = call.route.slice(0, -2) + engineRouteOf(proxySegments(proxyPath));
  }

  const held = heldOpencodeDirectories(config.workspaces);
  const confined = await confineOpencodeRequest(held, url, request.headers);
  const headers = forwardedHeaders(request.headers);
  const folder = headers[DIRECTORY_HEADER]
    ? confined.header // none when the request spelled it as this server does
    : resolveOpencodeDirectory(workspace);
  if (folder) headers[DIRECTORY_HEADER] = percentEncoded(folder);
  if (engine.authHeader) headers["authorization"] = engine.authHeader;

  const method = request.method.toUpperCase();
  const body = method === "GET" || method === "HEAD" ? undefined : await bodyOf(request);
  if (body && setsSessionPermission(method, proxyPath, body) && !isMemberRequest(request)) {
    const message = "Only the desktop's own window can set what a chat is allowed to do.";
    throw new ApiError(403, "forbidden", message);
  }

  const origin = engineOrigin(engine.baseUrl);
  const path = (proxyPath.replace(/^\/opencode/, "") || "/") + confined.search;
  const outgoing = { origin, path, method, headers, body };
  const enginePath = normalizeOpencodeProxyPath(proxyPath);
  try {
    // The command's own answer comes when its turn is done; the event stream reports on it.
    if (method === "POST" && /^\/session\/[^/]+\/command$/.test(enginePath)) {
      await handOver(outgoing);
      return jsonResponse({ ok: true, accepted: true });
    }
    const answer = await exchange(outgoing, request.signal);
    if (answer.status < 500) return sanitizeProxyResponse(answer);
    const failure = await readEngineError(answer);
    call.errorType = failure.type;
    return sanitizeProxyResponse(failure.response);
  } catch (error) {
    call.errorType = engineFailureType(error, request.signal.aborted);
    throw error;
  }
}

async function bodyOf(request: Request): Promise<Uint8Array | undefined> {
  const overflow = "proxy_payload_too_large";
  const { buffer } = await readBoundedBody(request, REQUEST_BODY_MAX_BYTES_PROXY, overflow);
  return buffer.byteLength > 0 ? buffer : undefined;
}

const NOT_FORWARDED = new Set([
  // who asks, and from where: the engine learns only this server's own credentials
  "authorization",
  "x-ombrelay-host-token",
  "x-ombrelay-client-id",
  MEMBER_HEADER,
  "host",
  "origin",
  // a trace that the window began ends here
  "traceparent",
  "tracestate",
  // what speaks of the client's own connection
  "connection",
  "keep-alive",
  "transfer-encoding",
  "te",
  "trailer",
  "upgrade",
  "expect",
  "content-length",
]);

function forwardedHeaders(headers: Headers): Record<string, string> {
  const forwarded: Record<string, string> = {};
  for (const [name, value] of headers) if (!NOT_FORWARDED.has(name)) forwarded[name] = value;
  forwarded["accept-encoding"] = "identity"; // on this computer, packing only costs time
  return forwarded;
}

/** What in an engine's answer speaks of its own connection, or of a body not decoded yet. */
const NOT_PASSED_ON = ["connection", "keep-alive", "transfer-encoding", "content-length"];

/** Makes an engine's answer, whose body is decoded already, fit to pass on. */
export function sanitizeProxyResponse(answer: Response): Response {
  const { headers } = answer;
  for (const name of NOT_PASSED_ON) headers.delete(name);
  // A window keeps the connection of a cancelled answer to drain it. A stream never drains, and
  // the window has only a few connections for each host.
  if (headers.get("content-type")?.includes("text/event-stream")) {
    headers.set("connection", "close");
  }
  return answer;
}

/** Keeps connections to each engine. An agent may think for an hour, so nothing times out. */
const engines = new Agent({ headersTimeout: 0, bodyTimeout: 0, allowH2: false });

/** Sends a request. The answer's body is read from the engine as fast as it is taken here. */
const exchange = (request: Dispatcher.DispatchOptions, signal: AbortSignal) =>
  new Promise<Response>((answered, failed) => {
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
            controller.abort(error ?? new Error("The client takes no more of the answer."));
            done(error);
          },
        });
        answered(createStreamResponse({ status, ...decoded(headers, body) }));
      },
      onResponseData(controller, chunk) {
        if (!body?.push(chunk)) controller.pause();
      },
      onResponseEnd: () => void body?.push(null),
      onResponseError: (_, error) => (body ? body.destroy(error) : failed(error)),
    });
  });

/** Some engines pack an answer although they are asked not to. */
function decoded(received: Record<string, string | string[] | undefined>, body: Readable) {
  const headers = new Headers();
  for (const [name, value = []] of Object.entries(received)) {
    for (const one of [value].flat()) headers.append(name, one);
  }
  const decoder = decoderOf(headers.get("content-encoding"));
  if (!decoder) return { headers, stream: body };
  headers.delete("content-encoding");
  // A failure on either side destroys both, and whoever reads the stream learns of it.
  return { headers, stream: pipeline(body, decoder, () => {}) };
}

// What has come is handed on at once, and an answer without a body (to HEAD) is no broken one.
function decoderOf(encoding: string | null) {
  if (encoding === "br") {
    return createBrotliDecompress({ finishFlush: constants.BROTLI_OPERATION_FLUSH });
  }
  const isZlib = encoding === "gzip" || encoding === "x-gzip" || encoding === "deflate";
  return isZlib ? createUnzip({ finishFlush: constants.Z_SYNC_FLUSH }) : undefined;
}

/** Sends a request whose answer nobody waits for, and waits until the engine has it. */
const handOver = (request: Dispatcher.DispatchOptions) =>
  new Promise<void>((taken, failed) => {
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
