// Forwards the engine's model calls to the maker's model API, as the signed-in member and for the
// bound organisation. Responses are streamed, never buffered.
import { BRIVANE_UPSTREAM_BASE } from "@ombrelay/foundation/build/build-settings";
import type { AccessTokenProvider } from "../../core/desktop-slots/access-token.ts";
import { createResponse } from "../../core/http/answers.ts";
import { ApiError, jsonResponse } from "../../core/http/errors.ts";
import { REMOTE_ADDRESS_HEADER } from "../../core/http/listener.ts";
import type { HttpRequest, HttpResponse } from "../../core/http/messages.ts";
import type { ServerLogger } from "../../core/http/server-log.ts";
import { BRIVANE_PROXY_PREFIX } from "../../core/state/model-provider.ts";
import { BRIVANE_AGENT_HEADER, BRIVANE_SESSION_HEADER } from "../prompts/engine-requests.ts";
import { limitSilence, watchedBody } from "./answer-stream.ts";
import {
  BRIVANE_MISSING_ORG_MESSAGE,
  BRIVANE_NOT_SIGNED_IN_MESSAGE,
  callBrivane,
  ORGANISATION_HEADER,
  refusalByPage,
  statusForEngine,
  type UpstreamFetch,
  unreachableMessage,
  withAdviceOnLength,
  withoutEngineRetry,
} from "./model-api.ts";
import type { ModelCall, ModelCalls } from "./model-calls.ts";
import { type ChatSettings, type Prepared, prepareBody } from "./request-body.ts";
import { logEvalCall, saveEvalBody, watchFirstRequest } from "./taps.ts";

/** The engine shows an error of this form as it shows the model API's own. */
const errorResponse = (status: number, code: string, message: string) =>
  jsonResponse({ error: { message, type: "invalid_request_error", code } }, status);

const BRIVANE_CHAT_COMPLETIONS_PATH = "/chat/completions";
const MODELS_PATH = "/models";
/** The only paths on which the model API accepts a member's token. */
const ALLOWED_PATHS = [BRIVANE_CHAT_COMPLETIONS_PATH, MODELS_PATH, "/messages"];

/** With these the model API refuses what a request says, such as a model it no longer has. */
const BAD_REQUEST: unknown[] = [400, 404];

const FORWARDED_REQUEST_HEADERS = [
  "content-type",
  "accept",
  "anthropic-version",
  "anthropic-beta",
  "idempotency-key",
  "x-request-id",
];
const FORWARDED_RESPONSE_HEADERS = [
  "content-type",
  "cache-control",
  "retry-after",
  "x-request-id",
  "x-should-retry",
];

export type BrivaneProxyInput = ChatSettings & {
  request: HttpRequest;
  url: URL;
  /** Throws for a caller that may not use the models. */
  authorize(): Promise<unknown>;
  resolveOrganization(): Promise<string | null>;
  logFirstRequest?: ServerLogger["log"];
  modelCalls?: ModelCalls;
  /** The file and the folder in which test builds record the calls. */
  evalCallLog?: string;
  evalBodies?: string;
  getAccessToken: AccessTokenProvider | null;
  upstreamFetch: UpstreamFetch;
  upstreamBase?: string;
};

/** Never throws: a failure is returned to the engine in the model API's error format. */
export async function handleBrivaneProxy(input: BrivaneProxyInput): Promise<HttpResponse> {
  const { request, url, getAccessToken } = input;
  if (!isLoopbackAddress(request.headers.get(REMOTE_ADDRESS_HEADER))) {
    const message = "The Brivane proxy only accepts requests from this computer.";
    return errorResponse(403, "loopback_only", message);
  }
  try {
    await input.authorize();
  } catch (error) {
    const isForbidden = error instanceof ApiError && error.status === 403;
    if (isForbidden) return errorResponse(403, error.code, error.message);
    return errorResponse(401, "unauthorized", "Invalid internal token.");
  }
  const path = url.pathname.slice(BRIVANE_PROXY_PREFIX.length) || "/";
  if (!ALLOWED_PATHS.includes(path)) {
    return errorResponse(404, "not_found", `Not available with a Brivane sign-in: ${path}`);
  }
  if (!getAccessToken) return notSignedIn();

  let span: ModelCall | undefined;
  let silence: ReturnType<typeof limitSilence> | undefined;
  try {
    const organization = await input.resolveOrganization();
    if (!organization) return errorResponse(400, "missing_org", BRIVANE_MISSING_ORG_MESSAGE);
    let prepared = await prepareBody(request, path === BRIVANE_CHAT_COMPLETIONS_PATH && input);
    const headers = headersIn(request.headers, FORWARDED_REQUEST_HEADERS);
    headers.set(ORGANISATION_HEADER, organization);
    if (path !== MODELS_PATH) {
      const sessionId = request.headers.get(BRIVANE_SESSION_HEADER);
      span = input.modelCalls?.start({ sessionId, model: prepared.body?.["model"] });
      if (span?.traceparent) headers.set("traceparent", span.traceparent);
    }

    silence = limitSilence();
    const signal = AbortSignal.any([request.signal, silence.signal]);
    const send = ({ sent }: Prepared) =>
      callBrivane({
        url: (input.upstreamBase ?? BRIVANE_UPSTREAM_BASE) + path + url.search,
        method: request.method,
        headers,
        body: sent,
        signal,
        getAccessToken,
        upstreamFetch: input.upstreamFetch,
      });
    let answer = await send(prepared);
    const corrected = BAD_REQUEST.includes(answer?.status) && (await prepared.prepareAnew?.());
    if (corrected) {
      await answer?.body?.cancel();
      prepared = corrected;
      answer = await send(corrected);
    }
    if (!answer) {
      silence.watcher.end("left");
      span?.fail("not_signed_in");
      return notSignedIn();
    }
    const isPage = answer.headers.get("content-type")?.includes("text/html");
    if (isPage) await answer.body?.cancel();
    // To the engine it would be an answer that was cut off, which it doesn't ask for again.
    if (isPage && answer.ok) {
      throw new Error("a web page answered in its place, perhaps a network's sign-in page.");
    }
    const isTooLong = answer.status === 400 && prepared.isTooLong?.();
    const worded = isTooLong ? withAdviceOnLength : withoutEngineRetry;
    const shown = isPage ? refusalByPage(answer) : await worded(answer);
    // The span sees the model API's original response, the other watchers what the engine gets.
    const watchers = [span?.watch(answer), silence.watcher];
    if (path === BRIVANE_CHAT_COMPLETIONS_PATH)
      watchers.push(...watchersOf(input, prepared, shown));
    return createResponse({
      status: statusForEngine(shown.status),
      headers: headersIn(shown.headers, FORWARDED_RESPONSE_HEADERS),
      content: watchedBody(shown.body, watchers),
    });
  } catch (error) {
    silence?.watcher.end("broken");
    span?.fail("upstream_unreachable");
    if (error instanceof ApiError && error.status === 413) {
      return errorResponse(413, error.code, error.message);
    }
    return errorResponse(
      502,
      "upstream_unreachable",
      unreachableMessage(silence?.signal.reason ?? error),
    );
  }
}

const notSignedIn = () => errorResponse(401, "not_signed_in", BRIVANE_NOT_SIGNED_IN_MESSAGE);

function watchersOf(input: BrivaneProxyInput, { sent, body }: Prepared, answer: Response) {
  const { headers } = input.request;
  const chat = headers.get(BRIVANE_SESSION_HEADER);
  const call = { chat, agent: headers.get(BRIVANE_AGENT_HEADER), sent };
  saveEvalBody(input.evalBodies, call);
  return [
    watchFirstRequest({ chat, body, answer, log: input.logFirstRequest }),
    logEvalCall(input.evalCallLog, call, answer),
  ];
}

/** Whether a peer's address is on this computer. */
export function isLoopbackAddress(address: string | null | undefined): boolean {
  const peer = address?.trim().toLowerCase() ?? "";
  return peer === "::1" || peer.startsWith("127.") || peer.startsWith("::ffff:127.");
}

function headersIn(headers: Headers, names: readonly string[]): Headers {
  const found = new Headers();
  for (const name of names) {
    const value = headers.get(name);
    if (value) found.set(name, value);
  }
  return found;
}
