// The page tells failures of the cloud platform apart by their code.

import { APP_IDENTITY } from "@ombrelay/foundation/build/build-identity";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { textOf } from "@ombrelay/foundation/values/texts";
import type { VantorAnswer } from "@ombrelay/types/desktop/cloud";
import { NOT_SIGNED_IN } from "../token-retry.ts";

type Details = { status: number; code: string; reference?: string | undefined; cause?: unknown };

/**
 * Covers both failures found on this side, built by `vantorError`, and refusals that the platform
 * answered, built by `errorFromAnswer`, so a caller branches on `code` and `status` without asking
 * which it was.
 */
export class VantorClientError extends Error {
  override readonly name = "VantorClientError";
  readonly status: number;
  readonly code: string;
  /** The trace id of the failed call. */
  readonly reference: string | undefined;

  constructor(message: string, { status, code, reference, cause }: Details) {
    super(message, { cause });
    this.status = status;
    this.code = code;
    this.reference = reference;
  }
}

/**
 * Status and message by code. These statuses are assigned here rather than received. The keys
 * double as the type of `code` in `vantorError`, so a code missing from the table does not
 * compile.
 */
const FAILURES = {
  vantor_unavailable: [503, `${APP_IDENTITY.displayName}'s server is not responding right now.`],
  not_signed_in: [NOT_SIGNED_IN.status, NOT_SIGNED_IN.message],
  invalid_vantor_path: [400, "Vantor path must be a vantor-api route."],
  missing_org: [400, "No organization is bound yet."],
  console_unconfigured: [503, "No Console address is set (BRIVANE_CONSOLE_URL)."],
  invalid_console_url: [502, "Vantor did not return a Console address."],
  invalid_console_destination: [400, "Unknown Console page."],
  missing_mcp_connection_id: [400, "No MCP connection named."],
  invalid_artifact_id: [400, "No artifact named."],
  open_external_failed: [500, "The browser could not be opened."],
} as const;

/** One of the client's own failures. */
export function vantorError(
  code: keyof typeof FAILURES,
  more: Pick<Details, "reference" | "cause"> = {},
) {
  const [status, message] = FAILURES[code];
  // `more` is spread last, but its type leaves out `status` and `code`, so a caller cannot
  // override the table's pair.
  return new VantorClientError(message, { status, code, ...more });
}

/**
 * An answer without a text in `error`, such as the null body of an empty response, is coded
 * "request_failed".
 */
export const answerCodeOf = (json: unknown) => textOf(fieldsOf(json)["error"]) ?? "request_failed";

/** Every 5xx counts as an outage of the platform, unless it names the account service behind it. */
export function errorFromAnswer({ status, json, reference }: VantorAnswer) {
  const { message } = fieldsOf(json);
  const named = answerCodeOf(json);
  // A 404 named "not_found" keeps its name, a 500 with the same name becomes "vantor_unavailable",
  // and a 503 named "brivane_unavailable" keeps it. The status itself is passed on unchanged.
  const code = status < 500 || named === "brivane_unavailable" ? named : "vantor_unavailable";
  return new VantorClientError(textOf(message) ?? `vantor-api request failed with ${status}.`, {
    status,
    code,
    reference,
  });
}
