// The one path of a call to the maker's account API, and its errors.

import { messageOf } from "@ombrelay/foundation/values/errors";
import { fieldsOf, isRecord } from "@ombrelay/foundation/values/plain-object";
import { textOf } from "@ombrelay/foundation/values/texts";
import type { ErrorFields } from "@ombrelay/types/desktop/tagged-result";
import type { GetAccessToken } from "../sign-in/access-tokens.ts";
import { BrivaneSignInError, type Log } from "../sign-in/errors.ts";
import {
  describeNetworkFailure,
  type Fetch,
  fetchOrFail,
  isNetworkFailureKind,
  type NetworkFailure,
  readJsonOrFail,
  unreachableMessage,
  unreadableAnswerFailure,
} from "../sign-in/network-failure.ts";
import { NOT_SIGNED_IN, sendWithTokenRetry } from "./token-retry.ts";

type Details = {
  status?: number | undefined;
  code?: string | undefined;
  /** "auth-after-refresh": a token just renewed was refused, so only a new sign-in can help. */
  kind?: "auth-after-refresh" | "unavailable";
  /** Set when the failure was on the way to the API. */
  network?: ErrorFields["network"] | undefined;
};

/**
 * `asApiError` passes this type through as it is, so a failure keeps its first status, code and
 * network on the way to the caller.
 */
export class BrivaneApiError extends Error {
  override readonly name = "BrivaneApiError";
  readonly status: Details["status"];
  readonly code: Details["code"];
  readonly kind: Details["kind"];
  readonly network: Details["network"];

  constructor(message: string, { status, code, kind, network }: Details, options?: ErrorOptions) {
    super(message, options);
    this.status = status;
    this.code = code;
    this.kind = kind;
    this.network = network;
  }
}

/**
 * The kind comes after the spread, so it replaces any kind in `details`.
 */
export const unavailable = (message: string, details: Details, options?: ErrorOptions) =>
  new BrivaneApiError(message, { ...details, kind: "unavailable" }, options);

export type AccountOptions = {
  getAccessToken: GetAccessToken;
  baseUrl: string;
  fetchImpl: Fetch;
  log: Log;
};

export type AccountRequest = {
  path: string;
  /** For each attempt, from when its token is in hand. */
  timeLimitMs: number;
  method?: string;
  headers?: Record<string, string>;
  /**
   * Text or bytes, not a stream, because the same body is sent again after a token is renewed.
   */
  body?: string | Uint8Array<ArrayBuffer>;
};

/** Returns the JSON body of a success, and throws a `BrivaneApiError` for everything else. */
export async function requestAccountApi(options: AccountOptions, request: AccountRequest) {
  const { path, timeLimitMs, headers, ...init } = request;
  const url = options.baseUrl + path;

  // Logs the failure and returns the error without throwing it, which is left to the caller.
  function fail(failure: NetworkFailure, status?: number) {
    options.log.warn(`[brivane-api] ${path} failed at ${describeNetworkFailure(failure)}`);
    const network = { host: failure.host, kind: failure.kind };
    return unavailable(unreachableMessage(failure), { status, network });
  }

  async function send({ forceRefresh }: { forceRefresh: boolean }) {
    const token = await options.getAccessToken({ forceRefresh });
    // A renewal that signs the member out also ends here, before this attempt sends anything. Its
    // kind is "unavailable", although its status is 401.
    if (!token) throw unavailable(NOT_SIGNED_IN.message, NOT_SIGNED_IN);
    // The request's own headers are spread last, so one with the same name would win.
    const sent = {
      ...init,
      headers: { authorization: `Bearer ${token}`, accept: "application/json", ...headers },
      signal: AbortSignal.timeout(timeLimitMs),
    };
    const response = await fetchOrFail(options.fetchImpl, url, sent, fail);
    // The signal's time limit still runs while the body is read, so a stalled body times out like
    // a missing answer.
    return { status: response.status, response, body: await readJsonOrFail(response, url, fail) };
  }

  // Errors of the token source arrive here too, and leave as a `BrivaneApiError` like the rest.
  const { status, response, body } = await sendWithTokenRetry(send).catch((error: unknown) => {
    throw asApiError(error);
  });
  // A success status with an undefined body doesn't count as a success and ends as an unreadable
  // answer below.
  if (response.ok && body !== undefined) return body;
  // What the API did not write came from something on the way, such as a proxy.
  const { error } = fieldsOf(body);
  // A 401 is a refusal whatever its body. For other statuses the error object decides: a 500 with
  // { error: {} } is the API's own, a 502 with an HTML page is not.
  if (status === 401 || isRecord(error)) throw refusalOf(status, fieldsOf(error));
  // A success status is left out, since it would contradict the error.
  throw fail(unreadableAnswerFailure(url, response), response.ok ? undefined : status);
}

/**
 * Without a text message the status has to do, as in "brivaneai request failed with 500."
 */
function refusalOf(status: number, { message, code }: Record<string, unknown>) {
  return new BrivaneApiError(
    typeof message === "string"
      ? `brivaneai: ${message}`
      : `brivaneai request failed with ${status}.`,
    {
      status,
      code: textOf(code),
      kind: status === 401 ? "auth-after-refresh" : "unavailable",
    },
  );
}

function asApiError(cause: unknown) {
  if (cause instanceof BrivaneApiError) return cause;
  // The network is named only if the sign-in error has a host and a network kind, such as "proxy"
  // at id.example. Otherwise the message alone has to explain the failure.
  const network =
    cause instanceof BrivaneSignInError && cause.host && isNetworkFailureKind(cause.kind)
      ? { host: cause.host, kind: cause.kind }
      : undefined;
  return unavailable(messageOf(cause), { network }, { cause });
}
