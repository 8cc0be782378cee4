// Forwards a request to a workspace's engine and streams the response back.
import { pipeline, Readable } from "node:stream";
import { serverRoots } from "@ombrelay/foundation/layout/folder-layout";
import { errorCodeOf } from "@ombrelay/foundation/values/errors";
import { findWorkspace } from "@ombrelay/foundation/workspaces/ids";
import type { ServerConfig } from "../../core/config/server-config.ts";
import type { WorkspaceInfo } from "../../core/config/workspace-info.ts";
import { MEMBER_HEADER } from "../../core/desktop-slots/member-request.ts";
import {
  DIRECTORY_HEADER,
  engineOrigin,
  percentEncoded,
  resolveWorkspaceOpencodeConnection,
} from "../../core/engine-client/addresses.ts";
import { aboutSilence } from "../../core/engine-client/advice.ts";
import { mayChangeChats } from "../../core/engine-client/chat-writes.ts";
import { createWorkspaceOpencodeClient } from "../../core/engine-client/client.ts";
import {
  assertEngineCanWorkIn,
  resolveOpencodeDirectory,
} from "../../core/engine-client/engine-folder.ts";
import { isEventStream } from "../../core/engine-client/event-stream.ts";
import { exchange, handOver } from "../../core/engine-client/exchange.ts";
import { askRunningEngine, engineStateAfterNoAnswer } from "../../core/engine-client/restarts.ts";
import { contentOf, createResponse } from "../../core/http/answers.ts";
import {
  REQUEST_BODY_MAX_BYTES_PROXY,
  readBoundedBody,
  untilCarriedOut,
} from "../../core/http/bodies.ts";
import { ApiError, jsonResponse, type RequestCall } from "../../core/http/errors.ts";
import type { HttpRequest, HttpResponse } from "../../core/http/messages.ts";
import { answerAtRest } from "./at-rest.ts";
import { changeOf, withChange } from "./changed-answers.ts";
import { chatPostOf, type EngineRequest } from "./engine-request.ts";
import { confineOpencodeRequest, heldOpencodeDirectories, setsSessionPermission } from "./gates.ts";
import { holdMovedChatUndo } from "./moved-chat-undo.ts";
import type { PermissionAnswers } from "./permission-answers.ts";
import { engineFailureType, engineRouteOf, readEngineError } from "./route-labels.ts";
import { withoutPlenvoFileParts } from "./withheld-files.ts";

/** A workspace named by a request's path, and the rest of the path as sent. */
type Mount = { workspaceId: string; restPath: string };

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
    return undefined; // an id that can't be decoded names no workspace
  }
}

export type ProxyInput = {
  config: ServerConfig;
  request: HttpRequest;
  url: URL;
  asked: EngineRequest;
  /** Undefined when the server has no workspace. */
  workspace: WorkspaceInfo | undefined;
  permissions: PermissionAnswers;
  call: RequestCall;
  /** From its abort on, the request isn't handed to the engine any more. */
  stopped?: AbortSignal | undefined;
};

/** Forwards a request that has passed the gates. */
export async function proxyOpencodeRequest({
  config,
  request,
  url,
  asked,
  workspace,
  permissions,
  call,
  stopped,
}: ProxyInput): Promise<HttpResponse> {
  if (!workspace || !resolveWorkspaceOpencodeConnection(config, workspace).baseUrl) {
    const message = "OpenCode base URL is missing for this workspace";
    throw new ApiError(400, "opencode_unconfigured", message);
  }
  const { method, path, segments } = asked;
  if (call.route?.endsWith("/*")) {
    call.route = call.route.slice(0, -2) + engineRouteOf(segments);
  }

  const held = heldOpencodeDirectories(config.workspaces, workspace);
  const confined = await confineOpencodeRequest(held, url, request.headers);
  const headers = forwardedHeaders(request.headers);
  const sent = request.headers.get(DIRECTORY_HEADER);
  const folder = confined.header ?? (sent ? undefined : resolveOpencodeDirectory(workspace));
  const directory = folder ? percentEncoded(folder) : sent;
  if (directory) headers.push(DIRECTORY_HEADER, directory);
  const folders = confined.folders.length > 0 ? confined.folders : [folder];

  const atRest = answerAtRest(method, segments);
  const isUsed = (one?: string) => config.engineInstances.has({ ...workspace, directory: one });
  if (atRest && !folders.some(isUsed)) return sanitizeProxyResponse(jsonResponse(atRest));
  for (const one of folders) {
    if (one && !isUsed(one) && segments[0] !== "global") await assertEngineCanWorkIn(one);
  }
  let body = asked.isWrite ? await bodyOf(request) : undefined;
  if (body && !asked.member && setsSessionPermission(asked, body)) {
    const message = "Only the desktop's own window can set what a chat is allowed to do.";
    throw new ApiError(403, "forbidden", message);
  }
  const findRoots = () => serverRoots({ configPath: config.configPath });
  const reverted = chatPostOf(asked, ["revert", "unrevert"]);
  if (reverted) await holdMovedChatUndo(reverted, { roots: findRoots(), signal: request.signal });
  if (body) body = await withoutPlenvoFileParts(asked, body, findRoots);

  const engine = () => createWorkspaceOpencodeClient(config, workspace);
  const { permission } = asked;
  const reply =
    body && permission !== undefined && (await permissions.replyFor(engine(), permission, body));
  if (reply) ({ body } = reply);

  const { signal } = request;
  if (mayChangeChats(method, path)) {
    for (const about of folders) if (about) await config.chatRecord?.willChange(about, path);
  }
  /** Looked up for each try, since an engine that was started again has another address. */
  const outgoing = () => {
    stopped?.throwIfAborted();
    for (const about of folders) config.engineInstances.note(path, about);
    const current = findWorkspace(config.workspaces, workspace.id) ?? workspace;
    const { baseUrl, authHeader } = resolveWorkspaceOpencodeConnection(config, current);
    const own = authHeader ? [...headers, "authorization", authHeader] : headers;
    const sentPath = asked.sentPath + confined.search;
    return { origin: engineOrigin(baseUrl), path: sentPath, method, headers: own, body };
  };
  try {
    const isCommand = chatPostOf(asked, ["command"]);
    const send = () => (isCommand ? handOver(outgoing()) : exchange(outgoing(), signal));
    const isUnsent = (error: unknown) => errorCodeOf(error) === "ECONNREFUSED";
    const answer = await askRunningEngine(config, send, isUnsent, signal);
    // The engine responds to a command only when its turn is done, unless it refuses it. Its event
    // stream reports the progress.
    if (!answer) return jsonResponse({ ok: true, accepted: true });
    if (answer.ok && reply) await reply.onTaken?.();
    const events = isEventStream(answer) && contentOf(answer);
    if (events instanceof Readable) {
      const { status, headers } = answer;
      const content = pipeline(events, permissions.hideAnswered(engine()), () => {});
      return sanitizeProxyResponse(createResponse({ status, headers, content }));
    }
    if (answer.status < 500) {
      const change = answer.ok ? changeOf(asked, config) : undefined;
      return sanitizeProxyResponse(change ? await withChange(answer, change) : answer);
    }
    const failure = await readEngineError(answer);
    call.errorType = failure.type;
    return sanitizeProxyResponse(failure.response);
  } catch (error) {
    call.errorType = engineFailureType(error, signal.aborted);
    if (!config.managedEngineState || signal.aborted || error instanceof ApiError) throw error;
    const { advice } = aboutSilence(await engineStateAfterNoAnswer(config));
    const message = `The agent's engine gave no answer. ${advice}`;
    throw new ApiError(503, "opencode_unreachable", message, undefined, { cause: error });
  }
}

const TOO_LARGE = "proxy_payload_too_large";

/** For a message, which must not be lost when its window closes while the engine gets ready. */
export const keptRequest = (request: HttpRequest): Promise<HttpRequest> =>
  untilCarriedOut(request, REQUEST_BODY_MAX_BYTES_PROXY, TOO_LARGE);

async function bodyOf(request: HttpRequest): Promise<Uint8Array | undefined> {
  const { buffer } = await readBoundedBody(request, REQUEST_BODY_MAX_BYTES_PROXY, TOO_LARGE);
  return buffer.byteLength > 0 ? buffer : undefined;
}

const NOT_FORWARDED = new Set([
  // the caller's identity: the engine gets only this server's own credentials
  "authorization",
  "x-ombrelay-host-token",
  "x-ombrelay-client-id",
  MEMBER_HEADER,
  "host",
  "origin",
  // a trace that the window began ends here
  "traceparent",
  "tracestate",
  // set again below
  DIRECTORY_HEADER,
  "accept-encoding",
  // hop-by-hop headers, which describe only the client's connection
  "connection",
  "keep-alive",
  "transfer-encoding",
  "te",
  "trailer",
  "upgrade",
  "expect",
  "content-length",
]);

/** Returns names and values alternately. */
function forwardedHeaders(headers: Headers): string[] {
  // On the same computer, compression only costs time.
  const forwarded = ["accept-encoding", "identity"];
  for (const [name, value] of headers) if (!NOT_FORWARDED.has(name)) forwarded.push(name, value);
  return forwarded;
}

/** Adjusts the headers of an engine's response for passing it on. */
export function sanitizeProxyResponse(answer: HttpResponse): HttpResponse {
  const { headers } = answer;
  headers.delete("content-length"); // its body may have been decoded
  // The engine's "no-cache" would let a web view keep a chat's events on disk.
  headers.set("cache-control", "no-store");
  // A window keeps the connection of a cancelled response open to drain it. A stream never drains,
  // and the window has only a few connections for each host.
  if (isEventStream(answer)) headers.set("connection", "close");
  return answer;
}
