/** Carries requests from the network to the services and their returns back. */
import { randomBytes } from "node:crypto";
import type { IncomingMessage, ServerResponse } from "node:http";
import { buffer } from "node:stream/consumers";
import { pipeline } from "node:stream/promises";
import { setTimeout as delay } from "node:timers/promises";
import { type Fault, type Faults, refusalOf } from "./faults.ts";
import type { RequestLog } from "./request-log.ts";
import { errorObject, Refusal, type Service } from "./service.ts";
import { webPage } from "./web-page.ts";

type Needs = {
  origin: string;
  services: Service[];
  /** Serves the page at "/", which is never logged and never affected by faults. */
  page: Service;
  /**
   * Asked again at each call, so a change takes hold from the next call on.
   */
  faults: Faults;
  log: RequestLog;
};

/**
 * Builds the route table once, and returns the handler for Node's HTTP server. A request is
 * matched to an endpoint, checked for its sender, logged, and only then given to the faults and
 * the endpoint.
 */
export function createListener({ origin, services, page, faults, log }: Needs) {
  // The first match wins, so the page comes before the services, and the services keep their given
  // order.
  const routes = [page, ...services].flatMap((service) =>
    Object.entries(service.endpoints).map(([key, endpoint]) => {
      // A key such as "POST /oauth/token" holds the method and the path pattern.
      const [method, pathname] = key.split(" ");
      return { method, pattern: new URLPattern({ pathname: pathname! }), endpoint, service };
    }),
  );

  // A known path with the wrong method ends as "not found", just like an unknown path.
  function find(method: string, pathname: string) {
    for (const { pattern, ...route } of routes) {
      const match = route.method === method && pattern.exec({ pathname });
      if (match) return { ...route, params: decoded(match.pathname.groups) };
    }
    return { service: NOWHERE, endpoint: notFound, params: {} };
  }

  async function answer(incoming: IncomingMessage, outgoing: ServerResponse, gone: AbortSignal) {
    const request = await requestFrom(incoming, origin, gone);
    const { pathname } = new URL(request.url);
    const found = find(request.method, pathname);
    // A foreign caller is answered by `forbidden` in place of the endpoint. That request is
    // neither logged nor shown to the faults, so it can't use up their `times`.
    const isWelcome = isFromHere(request.headers, found.service);
    const { service, endpoint, params } = isWelcome
      ? found
      : { service: NOWHERE, endpoint: forbidden, params: {} };

    const isCall = isWelcome && service !== page;
    // Logged before the faults act, so that a dropped or hanging call still shows.
    const entry = isCall ? await log.add(request, service.showsContent) : undefined;
    const hasToken = request.headers.has("authorization");
    const fault = isCall ? faults.meet({ method: request.method, path: pathname, hasToken }) : {};
    if (fault.drop) return outgoing.destroy();
    // Returning without ending the response leaves the caller waiting.
    if (fault.hang) return;

    // The same reference goes into the header and any error body, which ties the two together.
    const reference = randomBytes(16).toString("hex");
    // The order decides between faults: `not-json,status=502` gives the web page with status 502,
    // not a refusal. The endpoint runs only when none of them answers, so a refused call changes
    // nothing in its service.
    const respond = async () => {
      if (fault["not-json"])
        return webPage("Sign in to the network", [], { status: fault.status ?? 200 });
      if (fault.redirect)
        return new Response(null, { status: 307, headers: { location: "/moved" } });
      const refusal = refusalOf(fault);
      if (refusal) throw refusal;
      return await endpoint(request, params);
    };
    const response = await respond().catch((error: unknown) => {
      // Once the caller has gone, an error is most likely just the abort. Throwing again skips
      // both the error output and the answer.
      gone.throwIfAborted();
      return errorAnswer(error, service, reference);
    });

    entry?.answered(response.status);
    outgoing.statusCode = response.status;
    outgoing.setHeaders(response.headers);
    outgoing.setHeader("x-request-id", reference);
    if (response.body) await pipeline(response.body, troubled(fault), outgoing);
    else outgoing.end();
    // Reached only when the whole body has gone out; a cut makes `pipeline` throw first.
    entry?.ended();
  }

  return (incoming: IncomingMessage, outgoing: ServerResponse) => {
    const gone = new AbortController();
    // The signal is part of the `Request`, so an endpoint can stop its work when the caller
    // leaves.
    outgoing.once("close", () => gone.abort());
    answer(incoming, outgoing, gone.signal).catch((error: unknown) => {
      // The response has begun, so it can't report the failure any more.
      if (!gone.signal.aborted && error !== CUT_OFF) console.error(error);
      outgoing.destroy();
    });
  };
}

const NOWHERE: Service = { endpoints: {}, errorBody: errorObject, showsContent: false };
const notFound = () => {
  throw new Refusal(404, "not_found", "This cloud has nothing at this address.");
};
const forbidden = () => {
  throw new Refusal(403, "forbidden", "Only programs on this computer may call this cloud.");
};

/**
 * Reads the whole body before the endpoint runs. `Request` throws when a GET or HEAD has a body,
 * hence the null.
 */
async function requestFrom(incoming: IncomingMessage, origin: string, signal: AbortSignal) {
  const { method = "GET", headers, url } = incoming;
  const body = await buffer(incoming);
  return new Request(`${origin}${url}`, {
    method,
    headers: Object.entries(headers).map(([name, value]) => [name, String(value)]),
    body: body.length > 0 && method !== "GET" && method !== "HEAD" ? new Uint8Array(body) : null,
    signal,
  });
}

/**
 * Whether the request doesn't come from a foreign web page, even one whose host name points here.
 */
function isFromHere(headers: Headers, { isOpenToAnyOrigin }: Service) {
  // A missing `Origin`, usual for programs outside a browser, counts as local. A service open to
  // any origin skips only that comparison: the host must still be a local name.
  const here = URL.parse(`http://${headers.get("host")}`);
  const sender = isOpenToAnyOrigin ? here?.origin : (headers.get("origin") ?? here?.origin);
  return (
    ["127.0.0.1", "localhost", "[::1]"].includes(here?.hostname ?? "") && sender === here?.origin
  );
}

/**
 * Decoding follows the matching, so "a%2Fb" fits one path segment and becomes "a/b". A group that
 * matched nothing becomes "".
 */
const decoded = (groups: Record<string, string | undefined>) =>
  Object.fromEntries(
    Object.entries(groups).map(([name, value]) => [name, decodeURIComponent(value ?? "")]),
  );

/**
 * A `Refusal` is an expected answer and isn't printed. Other errors are printed here, and the
 * caller learns only that the cloud failed.
 */
function errorAnswer(error: unknown, service: Service, reference: string) {
  if (!(error instanceof Refusal)) console.error(error);
  const refusal =
    error instanceof Refusal
      ? error
      : new Refusal(500, "internal_error", "The stand-in cloud failed. Its output says why.");
  const { status, headers } = refusal;
  return Response.json(service.errorBody(refusal, reference), { status, headers });
}

/**
 * One shared object, recognised by identity, so that a requested cut isn't printed as a failure.
 */
const CUT_OFF = new Error("Cut off on request.");

/** Slows a response down, breaks it off or never ends it, as its fault says. */
const troubled = ({ slow, cut, endless }: Fault) =>
  async function* (pieces: AsyncIterable<Uint8Array>) {
    let sent = 0;
    for await (const piece of pieces) {
      // With `cut=3` the pieces at 0, 1 and 2 pass and the next throws; a body of three pieces or
      // fewer ends whole. Without the fault, `cut` is undefined and never equal.
      if (sent === cut) throw CUT_OFF;
      if (slow) await delay(slow);
      yield piece;
      sent += 1;
    }
    // The blanks follow the real body until the caller closes the connection.
    const blanks = endless ? Buffer.alloc(64 * 1024, " ") : undefined;
    while (blanks) yield blanks;
  };
