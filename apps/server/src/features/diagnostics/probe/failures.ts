// The ways a probe's exchange can fail, as codes: nothing that the rail sent reaches a report.
import { errorCodeOf, messageOf } from "@ombrelay/foundation/values/errors";

export type FailureCode =
  | ReturnType<typeof codeOfStatus>
  | ReturnType<typeof codeOfNetworkError>
  | "invalid_content_type"
  | "response_too_large"
  | "invalid_response"
  | "jsonrpc_error"
  | "pagination_unsupported"
  | "invalid_catalog";

export class ProbeFailure extends Error {
  readonly code: FailureCode;

  constructor(code: FailureCode) {
    super(code);
    this.code = code;
  }
}

export function codeOfStatus(status: number) {
  if (status === 401) return "unauthorized";
  if (status === 403) return "forbidden";
  if (status === 429) return "rate_limited";
  return status >= 300 && status < 400 ? "redirect_rejected" : "http_error";
}

/** Node's codes and those of the desktop's network stack. The first match wins. */
const NETWORK_CLASSES = [
  ["dns_error", /^(ENOTFOUND|EAI_AGAIN|ERR_NAME_(NOT_RESOLVED|RESOLUTION_FAILED))$/],
  ["connection_refused", /^(ECONNREFUSED|ERR_CONNECTION_REFUSED)$/],
  ["connection_reset", /^(ECONNRESET|EPIPE|UND_ERR_SOCKET|ERR_CONNECTION_(RESET|CLOSED))$/],
  ["timeout", /^(ETIMEDOUT|UND_ERR_CONNECT_TIMEOUT|ERR_(CONNECTION_)?TIMED_OUT)$/],
  ["proxy_error", /PROXY|^ERR_TUNNEL_/],
  ["tls_error", /^(ERR_(TLS|SSL|CERT)|CERT)_|CERTIFICATE|SELF_SIGNED_CERT|VERIFY_LEAF_SIGNATURE/],
] as const;

export function codeOfNetworkError(error: unknown) {
  const cause = error instanceof Error ? error.cause : undefined;
  // The desktop's network stack has its code only in the message.
  const code = errorCodeOf(cause) ?? /\bnet::(\w+)/.exec(messageOf(error))?.[1] ?? "";
  const found = NETWORK_CLASSES.find(([, codes]) => codes.test(code.toUpperCase()));
  return found?.[0] ?? "network_error";
}
