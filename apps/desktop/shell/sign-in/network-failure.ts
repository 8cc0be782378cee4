// Sorts a failed internet call into one of the five kinds that the page has messages for.
import type { NetworkFailureKind } from "@ombrelay/types/desktop/tagged-result";

/** The runtime's network stack, which knows the system's proxy and certificates. */
export type Fetch = (url: string, init?: RequestInit) => Promise<Response>;

export type NetworkFailure = { kind: NetworkFailureKind; host: string; code: string };

/** Makes the error that the caller throws for a failure, and usually logs it. */
export type Fail = (failure: NetworkFailure) => Error;

// The first match decides. The proxy comes first so that its certificate is not blamed on the host.
const KINDS_BY_CODE: readonly [RegExp, NetworkFailureKind][] = [
  [/PROXY|TUNNEL|^ERR_PAC_/, "proxy"],
  [/^ERR_(NAME|DNS)_/, "name-lookup"],
  [/^ERR_(CERT|SSL|BAD_SSL)_/, "certificate"],
  [/RESPONSE|^ERR_CONTENT_/, "server-answer"],
];

export const isNetworkFailureKind = (text: unknown): text is NetworkFailureKind =>
  text === "connection" || KINDS_BY_CODE.some(([, kind]) => kind === text);

const hostOf = (url: string) => URL.parse(url)?.host ?? url;

/** Undefined when the network was not the cause: a programming error or a cancelled call. */
export function networkFailureOf(error: unknown, url: string): NetworkFailure | undefined {
  if (!(error instanceof Error)) return undefined;
  const host = hostOf(url);
  if (error.name === "TimeoutError") return { kind: "connection", host, code: "timed out" };
  const code = /net::(ERR_[A-Z0-9_]+)/.exec(error.message)?.[1];
  if (!code) return undefined;
  const kind = KINDS_BY_CODE.find(([pattern]) => pattern.test(code))?.[1] ?? "connection";
  return { kind, host, code: `net::${code}` };
}

export const serverAnswerFailure = (url: string, code: string): NetworkFailure => ({
  kind: "server-answer",
  host: hostOf(url),
  code,
});

/** A response that the service did not write, such as a proxy's page. */
export const unreadableAnswerFailure = (url: string, { ok, status }: Response) =>
  serverAnswerFailure(url, ok ? "unreadable answer" : `HTTP ${status}`);

export const describeNetworkFailure = ({ host, kind, code }: NetworkFailure) =>
  `${host}: ${kind} (${code})`;

export const unreachableMessage = (failure: NetworkFailure) =>
  `Brivane could not be reached: ${describeNetworkFailure(failure)}.`;

/** Returns the response whatever its status. Only the network's failures go through `fail`. */
export async function fetchOrFail(
  fetchImpl: Fetch,
  url: string,
  init: RequestInit | undefined,
  fail: Fail,
): Promise<Response> {
  try {
    return await fetchImpl(url, init);
  } catch (error) {
    const failure = networkFailureOf(error, url);
    throw failure ? fail(failure) : error;
  }
}

/** The body as JSON, or undefined when it is none. A body can time out as well as a request. */
export async function readJsonOrFail(response: Response, url: string, fail: Fail) {
  try {
    return (await response.json()) as unknown;
  } catch (error) {
    // A syntax error quotes the body, which must not pass for the network stack's code.
    const failure = error instanceof SyntaxError ? undefined : networkFailureOf(error, url);
    if (failure) throw fail(failure);
    return undefined;
  }
}
