// The span around each incoming request. It runs tens of thousands of times a second, so a
// successful response passes through unchanged.
import { ROUTINE_ATTRIBUTE } from "./gates.ts";
import {
  isServerError,
  isTesselApiError,
  type ResponseLike,
  upstreamRequestId,
  withReference,
} from "./references.ts";
import { markFailed, type Span, type Tracer } from "./spans.ts";
import { errorType } from "./thrown-errors.ts";
import { activeSpan, remoteParent } from "./trace-context.ts";

export type IncomingRequest = { method: string; headers: { get(name: string): string | null } };

/** What the handler reports about the request. */
export type RequestCall = {
  readonly span: Span;
  /** The route template that matched. */
  route?: string;
  /** A fixed word for why a response of 500 or more failed. */
  errorType?: string;
  /** Keeps the reference out of an error's body; the header still carries it. */
  keepsBody?: boolean;
};

export type RequestHandler<Answer> = (call: RequestCall) => Answer | Promise<Answer>;

/** Runs the handler inside the request's span; the response comes back with its reference. */
export function runRequest<Answer extends ResponseLike>(
  tracer: Tracer,
  incoming: IncomingRequest,
  handler: RequestHandler<Answer>,
): Promise<Answer | Response> {
  const span = startRequestSpan(tracer, incoming);
  if (incoming.method === "GET") span.attributes[ROUTINE_ATTRIBUTE] = true;
  const call: RequestCall = { span };
  const takesReference = (body: Record<string, unknown>) => !call.keepsBody && isServerError(body);
  return runInSpan(tracer, span, takesReference, async () => {
    const answer = await handler(call);
    recordResponse(span, answer, call);
    const upstreamId = upstreamRequestId(answer);
    if (upstreamId) span.attributes["brivane.upstream_request_id"] = upstreamId;
    return answer;
  });
}

/** What a routing framework made of a request. */
export type FrameworkAnswer = {
  answer: Response;
  /** The pattern of the route that matched. */
  route?: string;
  /** What the framework caught on the way. */
  error?: unknown;
};

/** The same span around a routing framework's chain, for a service that has one. */
export function runMiddleware(
  tracer: Tracer,
  incoming: IncomingRequest,
  next: () => Promise<FrameworkAnswer>,
): Promise<Response> {
  const span = startRequestSpan(tracer, incoming);
  return runInSpan(tracer, span, isTesselApiError, async () => {
    const { answer, route, error } = await next();
    recordResponse(span, answer, {
      route: route === "*" || route === "/*" ? undefined : route,
      errorType: error === undefined ? undefined : errorType(error),
    });
    return answer;
  });
}

async function runInSpan<Answer extends ResponseLike>(
  tracer: Tracer,
  span: Span,
  isOwnError: (body: Record<string, unknown>) => boolean,
  respond: () => Promise<Answer>,
): Promise<Answer | Response> {
  try {
    const answer = await activeSpan.run(span, respond);
    return await withReference(answer, span.traceId, isOwnError);
  } catch (error) {
    markFailed(span, error instanceof Error ? errorType(error) : "Error");
    throw error;
  } finally {
    tracer.end(span);
  }
}

/** It continues the caller's trace, or starts one. */
const startRequestSpan = (tracer: Tracer, { method, headers }: IncomingRequest) =>
  tracer.start(method, {
    kind: "server",
    parent: remoteParent(headers),
    attributes: { "http.request.method": method },
  });

function recordResponse(
  span: Span,
  { status }: ResponseLike,
  call: Omit<RequestCall, "span">,
): void {
  if (call.route) {
    span.name = `${span.name} ${call.route}`;
    span.attributes["http.route"] = call.route;
  }
  span.attributes["http.response.status_code"] = status;
  if (status >= 500) markFailed(span, call.errorType ?? String(status));
}
