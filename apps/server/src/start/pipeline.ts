// The pipeline of every request: the Host check, then an engine's mount, the model API or a route,
// and finally CORS and the log line.

import { addAbortSignal, Readable } from "node:stream";
import { BRIVANE_UPSTREAM_BASE } from "@ombrelay/foundation/build/build-settings";
import { memberCanMend } from "@ombrelay/foundation/files/explain-failure";
import { isErrorType } from "@ombrelay/telemetry";
import type { WorkspaceInfo } from "../core/config/workspace-info.ts";
import { isMemberRequest } from "../core/desktop-slots/member-request.ts";
import { stopChat } from "../core/engine-client/chats-of-projects.ts";
import { createWorkspaceOpencodeClient } from "../core/engine-client/client.ts";
import { isEventStream } from "../core/engine-client/event-stream.ts";
import { contentOf } from "../core/http/answers.ts";
import { authenticate, requireClient } from "../core/http/authentication.ts";
import { ApiError, formatError, jsonResponse, type RequestCall } from "../core/http/errors.ts";
import { validateHostHeader, withCors } from "../core/http/host-and-cors.ts";
import type { HttpRequest, HttpResponse } from "../core/http/messages.ts";
import { type AuthMode, matchRoute, type Route, type RouteContext } from "../core/http/routing.ts";
import { logRequest, type ServerLogger } from "../core/http/server-log.ts";
import { BRIVANE_PROXY_PREFIX } from "../core/state/model-provider.ts";
import {
  DatabaseFailure,
  explainDatabaseFailure,
  runtimeDbPath,
} from "../core/state/runtime-database.ts";
import type { ResolveWorkspace } from "../core/workspaces/resolve.ts";
import {
  chatPostOf,
  deletedChatOf,
  type EngineRequest,
  readEngineRequest,
  TURN_ACTIONS,
} from "../engine/proxy/engine-request.ts";
import { assertOpencodeProxyAllowed } from "../engine/proxy/gates.ts";
import type { PermissionAnswers } from "../engine/proxy/permission-answers.ts";
import {
  keptRequest,
  type ProxyInput,
  parseWorkspaceMount,
  parseWorkspaceOpencodeMount,
  proxyOpencodeRequest,
} from "../engine/proxy/proxy.ts";
import type { WaitingMessages } from "../engine/proxy/waiting-messages.ts";
import type { MessageSpans } from "../features/telemetry/message-spans.ts";
import type { UsageInsights } from "../features/usage/counter.ts";
import { noteMemberMessage } from "../features/usage/sources.ts";
import type { ModelProxy } from "./model-proxy.ts";

type Needs = Pick<RouteContext, "config" | "approvals" | "reloadEvents" | "tokens"> & {
  routes: readonly Route[];
  resolveWorkspace: ResolveWorkspace;
  waitingMessages: WaitingMessages;
  modelProxy: ModelProxy;
  permissions: PermissionAnswers;
  logger: ServerLogger;
  messages: Pick<MessageSpans, "watch">;
  usage?: Pick<UsageInsights, "noteMessage">;
  /** Called when the engine took a message from the member. */
  onMemberMessage?(workspaceId: string, chat: string): Promise<void>;
  /** Called before the response to a deletion that the engine confirmed goes out. */
  onChatDeleted?(chat: string): Promise<void>;
};

/** Those of `TURN_ACTIONS` that are answered as soon as the engine has them. */
const HANDED_OVER = ["prompt_async", "command"];

/** After Stop or an undo, what still waits would go on with the very thing that the member took back. */
const TAKING_BACK = ["abort", "revert"];

/** What the request's log line records besides the response. */
type Seen = { auth: AuthMode; proxyService?: string; proxyBaseUrl?: string; error?: string };

export function createPipeline(needs: Needs) {
  const {
    routes,
    resolveWorkspace,
    waitingMessages,
    modelProxy,
    permissions,
    logger,
    messages,
    usage,
    onMemberMessage,
    onChatDeleted,
    ...services
  } = needs;
  const { config, tokens } = services;

  /** Ends the work that a Stop, an undo or a chat's deletion takes back, also while it still waits. */
  async function stopTakenBack(asked: EngineRequest, workspace: WorkspaceInfo | undefined) {
    const deleted = deletedChatOf(asked);
    const stopped = deleted ?? chatPostOf(asked, TAKING_BACK);
    if (stopped) waitingMessages.stop(({ chat }) => chat === stopped);
    if (deleted && workspace) {
      await stopChat(createWorkspaceOpencodeClient(config, workspace), deleted);
    }
  }

  /** Sends the request on at once, and a message when its project is ready for it. */
  function sendToEngine(input: ProxyInput): Promise<HttpResponse> {
    const { request, asked, workspace } = input;
    const send = (one: ProxyInput) => messages.watch(asked, () => proxyOpencodeRequest(one));
    const chat = chatPostOf(asked, TURN_ACTIONS);
    if (!chat || !workspace) return send(input);
    const isHandedOver = HANDED_OVER.includes(asked.action);
    const whole = isHandedOver ? keptRequest(request) : Promise.resolve(request);
    // A Stop counts while a large attachment is still coming in. What fails then is said in its turn.
    whole.catch(() => undefined);
    return waitingMessages.hold({ workspace, chat, isHandedOver }, async (stopped) =>
      send({ ...input, request: await whole, stopped }),
    );
  }

  /** Tells the server's other parts what the engine has done. */
  async function noteDone(asked: EngineRequest, workspaceId: string) {
    const chat = asked.member && chatPostOf(asked, TURN_ACTIONS);
    if (chat) await onMemberMessage?.(workspaceId, chat);
    const deleted = deletedChatOf(asked);
    if (deleted) await onChatDeleted?.(deleted);
  }

  return async (request: HttpRequest, call: RequestCall): Promise<HttpResponse> => {
    const began = performance.now();
    const url = new URL(request.url);
    const sentPath = url.pathname;
    const seen: Seen = { auth: "none" };
    const isModelCall =
      sentPath === BRIVANE_PROXY_PREFIX || sentPath.startsWith(`${BRIVANE_PROXY_PREFIX}/`);
    // The engine retries an error whose body contains "429" or "500", as one trace id in 25 does.
    if (isModelCall) call.keepsBody = true;

    const finalize = (answer: HttpResponse): HttpResponse => {
      const sent = withCors(answer, request, config);
      const durationMs = Math.round(performance.now() - began);
      const { method } = request;
      const answered = {
        method,
        path: sentPath,
        status: sent.status,
        durationMs,
        ...seen,
        ...call,
      };
      logRequest(logger, answered, config.logRequests);
      return sent;
    };

    const refuse = (thrown: unknown): HttpResponse => {
      const hasClientLeft = request.signal.aborted && (thrown as Error).name === "AbortError";
      const failure = hasClientLeft ? clientLeft(thrown) : thrown;
      const isExpected = failure instanceof ApiError;
      // The engine proxy has named the failures that it knows.
      if (!isExpected && !call.errorType) {
        console.error("[ombrelay-server] Unhandled error:", failure);
      }
      const error = isExpected
        ? failure
        : unexpected(explainDatabaseFailure(runtimeDbPath(config), failure));
      seen.error = error.message;
      // The engine proxy may already have recorded a more specific error type.
      // Telemetry takes only plain words, and a code can come from a service's answer.
      if (isErrorType(error.code)) call.errorType ??= error.code;
      return finalize(jsonResponse(formatError(error), error.status));
    };

    const notFound = (): HttpResponse => {
      seen.error = "not_found";
      return finalize(jsonResponse({ code: "not_found", message: "Not found" }, 404));
    };

    const foreignHost = validateHostHeader(request);
    if (foreignHost) {
      seen.error = "invalid_host";
      return finalize(foreignHost);
    }
    if (request.method === "OPTIONS") return finalize(new Response(null, { status: 204 }));

    /** Forwards to an engine. An unexpected failure is returned without its cause. */
    const forward = async (
      label: string,
      path: string,
      findWorkspace: () => Promise<WorkspaceInfo | undefined>,
      counter?: Needs["usage"],
    ): Promise<HttpResponse> => {
      seen.auth = "client";
      call.route = label;
      try {
        const actor = await requireClient(request, tokens);
        const revocation = tokens.revocationOf(actor.tokenHash);
        const asked = readEngineRequest(request.method, path, isMemberRequest(request));
        assertOpencodeProxyAllowed(config, actor, asked);
        const workspace = await findWorkspace();
        seen.proxyService = "opencode";
        seen.proxyBaseUrl = workspace?.baseUrl?.trim() || undefined;
        await stopTakenBack(asked, workspace);
        const input = { config, request, url, asked, workspace, permissions, call };
        const answer = await sendToEngine(input);
        const events = isEventStream(answer) && contentOf(answer);
        if (events instanceof Readable) addAbortSignal(revocation, events);
        const { ok } = answer;
        if (workspace) noteMemberMessage(counter, asked, { workspaceId: workspace.id, ok });
        if (workspace && ok) await noteDone(asked, workspace.id);
        return finalize(answer);
      } catch (error) {
        return refuse(error);
      }
    };

    const short = parseWorkspaceMount(sentPath);
    const isShortEngineMount = short && /^\/opencode(?:\/|$)/.test(short.restPath);
    const mount = isShortEngineMount ? short : parseWorkspaceOpencodeMount(sentPath);
    if (mount) {
      const findWorkspace = () => resolveWorkspace(config, mount.workspaceId);
      return forward("/workspace/:id/opencode/*", mount.restPath, findWorkspace, usage);
    }
    if (short?.restPath.startsWith("/workspace/")) {
      if (nestedWorkspaceId(short.restPath) !== short.workspaceId) return notFound();
      url.pathname = short.restPath;
    }
    const path = url.pathname;
    if (isModelCall) {
      seen.auth = "client";
      call.route = `${BRIVANE_PROXY_PREFIX}/:path`;
      seen.proxyBaseUrl = BRIVANE_UPSTREAM_BASE;
      return finalize(await modelProxy(request, url));
    }
    if (path === "/opencode" || path.startsWith("/opencode/")) {
      // The window hears of all its chats through this mount, also after a remote workspace was added.
      // Another local server is no engine.
      const first =
        config.workspaces.find(({ workspaceType }) => workspaceType !== "remote") ??
        config.workspaces.find(({ remoteType }) => remoteType !== "ombrelay");
      // The log line of a refused request names it too.
      seen.proxyBaseUrl = first?.baseUrl?.trim();
      return forward("/opencode/*", path, async () => first);
    }

    const route = matchRoute(routes, request.method, path);
    if (!route) return notFound();
    seen.auth = route.auth;
    call.route = route.path;
    try {
      const actor = await authenticate(route.auth, request, config, tokens);
      const context = { request, url, params: route.params, ...services, actor };
      return finalize(await route.handler(context));
    } catch (error) {
      const answer = refuse(error);
      if (route.path === DIAGNOSTICS_PATH) stopUploadAfter(answer, request);
      return answer;
    }
  };
}

const DIAGNOSTICS_PATH = "/workspace/:id/diagnostics/agent-context";
const AGENT_DIAGNOSTICS_ERROR_FLUSH_MS = 25;

/** Ends the upload of a refused request, late enough for the refusal to go out first. */
function stopUploadAfter(answer: HttpResponse, request: HttpRequest): void {
  answer.headers.set("Connection", "close");
  setTimeout(() => {
    request.body?.cancel("Agent diagnostics request was rejected").catch(() => {});
  }, AGENT_DIAGNOSTICS_ERROR_FLUSH_MS).unref();
}

/** Hides the cause from the client, except for one that only the member can fix. */
function unexpected(cause: unknown): ApiError {
  const mendable =
    cause instanceof DatabaseFailure
      ? { code: "database_unusable", message: cause.message }
      : memberCanMend(cause);
  const { code, message } = mendable ?? {
    code: "internal_error",
    message: "Unexpected server error",
  };
  return new ApiError(500, code, message, undefined, { cause });
}

/** Only the log sees it. The status is the one that web servers commonly write there. */
const clientLeft = (cause: unknown) =>
  new ApiError(499, "client_aborted", "The client left before the answer", undefined, { cause });

/** The id in "/workspace/ID/…"; none when it doesn't decode. */
function nestedWorkspaceId(path: string): string | undefined {
  try {
    return decodeURIComponent(path.split("/")[2] ?? "");
  } catch {
    return undefined;
  }
}
