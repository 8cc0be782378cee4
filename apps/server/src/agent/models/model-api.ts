// One call of the maker's model API, as the signed-in member.

import { withBoundedBody } from "@ombrelay/foundation/async/bounded-read";
import { messageOf } from "@ombrelay/foundation/values/errors";
import { jsonIn } from "@ombrelay/foundation/values/json-text";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import type { AccessTokenProvider } from "../../core/desktop-slots/access-token.ts";
import type { externalFetch } from "../../core/http/outbound.ts";
import { patientClients } from "../../core/http/patient.ts";

/** Names the organisation that a call is made for. */
export const ORGANISATION_HEADER = "x-brivane-org";

export type UpstreamFetch = typeof externalFetch;

export const BRIVANE_NOT_SIGNED_IN_MESSAGE = "Sign in to Brivane to use its models.";
export const BRIVANE_MISSING_ORG_MESSAGE = "Choose an organisation in Settings → Cloud account.";

const UNREACHABLE = "Brivane could not be reached: ";

/** For a call that got no response, or whose token couldn't be renewed. */
export function unreachableMessage(error: unknown): string {
  const reason = messageOf(error);
  // The desktop's network stack gives nothing but its code, and the member's sign-in only adds the host.
  const code = /\bnet::ERR_\w+/.exec(reason)?.[0];
  if (!code) return reason.startsWith(UNREACHABLE) ? reason : UNREACHABLE + reason;
  return `${UNREACHABLE}check this computer's ${whatToCheck(code)} (${code}).`;
}

function whatToCheck(code: string): string {
  if (code.includes("_CERT_DATE_")) return "date and time";
  // Both put certificates of their own in the place of the model API's.
  return /_(CERT|SSL)_/.test(code) ? "antivirus program and web filter" : "internet connection";
}

type Call = {
  url: string;
  method: string;
  headers: Headers;
  body?: Uint8Array<ArrayBuffer>;
  signal?: AbortSignal;
  getAccessToken: AccessTokenProvider;
  upstreamFetch: UpstreamFetch;
};

/** The API's response, or nothing when nobody is signed in. A refused token is renewed once. */
export async function callBrivane(call: Call): Promise<Response | undefined> {
  const first = await attempt(call, false);
  if (first?.status !== 401) return first;
  await first.body?.cancel().catch(() => {}); // it may have broken off
  return attempt(call, true);
}

async function attempt(call: Call, forceRefresh: boolean): Promise<Response | undefined> {
  const { url, method, body, signal, getAccessToken, upstreamFetch } = call;
  const token = await getAccessToken({ forceRefresh });
  if (!token) return undefined;
  const headers = new Headers(call.headers);
  headers.set("authorization", `Bearer ${token}`);
  const { forFetch } = await patientClients();
  return upstreamFetch(url, { method, headers, body, signal, ...forFetch });
}

/** Errors that retrying can't fix, although their status says otherwise. */
const NOT_RETRIED_CODES: unknown[] = ["daily_cap_reached", "quota_not_configured"];
/**
 * Refusals that stay the same however often the call is made. A 400 isn't among them: it may tell of a
 * failure of the model behind the API.
 */
const LASTING_STATUSES = [402, 403, 404, 413, 422];
/** In the body of any refusal they make the engine retry, as in "your budget of 500 EUR is used up". */
const RETRIED_NUMBERS = /429|500|502|503|504|524/;

/**
 * The engine decides whether to retry by the status, and by numbers and words in the body. So a
 * refusal that it would repeat in vain is passed on as a bad request, which it doesn't retry.
 */
export async function withoutEngineRetry(answer: Response): Promise<Response> {
  const { status, statusText, headers } = answer;
  const isLasting = LASTING_STATUSES.includes(status);
  if (!isLasting && status !== 429 && status !== 503) return answer;
  const text = await withBoundedBody(answer).text();
  const { code, message, resets_at } = errorIn(text);
  const isInVain = isLasting
    ? typeof message === "string" && RETRIED_NUMBERS.test(text)
    : NOT_RETRIED_CODES.includes(code);
  if (!isInVain) return new Response(text, { status, statusText, headers });
  return finalRefusal(answer, { code, message, resets_at });
}

/** For a refusal that the engine would repeat in vain. */
function finalRefusal({ headers }: Response, error: Record<string, unknown>): Response {
  const shown = {
    error: { type: "invalid_request_error", ...error },
    // Explicitly null: a reference's digits could look to the engine like a status worth retrying.
    reference: null,
  };
  const kept = new Headers(headers);
  kept.delete("retry-after");
  return new Response(JSON.stringify(shown), { status: 400, headers: kept });
}

const TOO_LONG =
  "This chat is longer than its model can read. Choose a model that can read more, take back the message that was too long, or begin a new chat. Attach a long text as a file in place of pasting it.";

/**
 * The refusal of a chat that is too long, with what the member can do: each later message would be
 * refused, too. The API's own words stay, since the engine may know them.
 */
export async function withAdviceOnLength(answer: Response): Promise<Response> {
  const { code, message } = errorIn(await withBoundedBody(answer).text());
  const told = typeof message === "string" ? `${TOO_LONG} (${message})` : TOO_LONG;
  return finalRefusal(answer, { code, message: told });
}

/**
 * Services in front of the model API have statuses of their own, such as 529 for an overload. The
 * engine doesn't retry those, and a moment's trouble would end a long turn.
 */
export const statusForEngine = (status: number) => (status > 505 ? 503 : status);

/** In place of a refusal that is a web page, whose source text the member would be shown. */
export function refusalByPage({ status, headers }: Response): Response {
  const message = `${UNREACHABLE}a web page answered in its place, with the status ${status}, perhaps from a filter or a proxy on the way.`;
  const error = { type: "invalid_request_error", code: "upstream_unreachable", message };
  const kept = new Headers(headers);
  kept.set("content-type", "application/json");
  return new Response(JSON.stringify({ error }), { status, headers: kept });
}

/** The error object in a response of the model API; empty when the body has another shape. */
export const errorIn = (text: string) => fieldsOf(fieldsOf(jsonIn(text)).error);
