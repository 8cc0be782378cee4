// One request to the cloud platform and its response.

import { LONGEST_TIMER_MS } from "@ombrelay/foundation/async/timers";
import { jsonIn } from "@ombrelay/foundation/values/json-text";
import { nonBlank } from "@ombrelay/foundation/values/texts";
import type { VantorAnswer } from "@ombrelay/types/desktop/cloud";
import type { Fetch } from "../../sign-in/network-failure.ts";
import { vantorError } from "./vantor-errors.ts";

export const APP_LABEL_HEADER = "x-brivane-app";
const DEFAULT_TIMEOUT_MS = 12_000;

export type ExchangeOptions = {
  fetchImpl: Fetch;
  getAppLabel?(): string;
  /** The trace id that a response names. */
  referenceOf?(headers: Headers, body: unknown): string | undefined;
  /** Opens the telemetry span of one exchange. `end` without a status marks it failed. */
  startCall?(method: string): { headers: Record<string, string>; end(status?: number): void };
  timeoutMs?: number;
};

export type Exchange = {
  method?: string | undefined;
  headers?: Record<string, string>;
  /** Sent as JSON. */
  body?: unknown;
  timeoutMs?: number | undefined;
  /** Keep the body as received. */
  text?: boolean;
  bytes?: boolean;
};

/** A setting's text, trimmed. One that cannot be read counts as unset and fails no call. */
export async function readSetting(read: (() => unknown) | undefined): Promise<string> {
  try {
    return nonBlank(await read?.()) ?? "";
  } catch {
    return "";
  }
}

/** Returns the response whatever its status, and throws `vantor_unavailable` when none arrives. */
export async function send(options: ExchangeOptions, url: string, exchange: Exchange) {
  const method = (exchange.method ?? "GET").toUpperCase();
  const body = exchange.body === undefined ? undefined : JSON.stringify(exchange.body);
  const label = await readSetting(options.getAppLabel);
  const limitMs = limitOf(exchange.timeoutMs, options.timeoutMs);
  const span = options.startCall?.(method);
  const sentTraceId = span?.headers["traceparent"]?.split("-")[1];
  try {
    const response = await options.fetchImpl(url, {
      method,
      headers: {
        accept: "application/json",
        ...(body !== undefined && { "content-type": "application/json" }),
        ...exchange.headers,
        ...(label && { [APP_LABEL_HEADER]: label }),
        ...span?.headers,
      },
      ...(body !== undefined && { body }),
      cache: "no-store",
      signal: AbortSignal.timeout(limitMs),
    });
    const answer = await readResponse(response, exchange);
    span?.end(answer.status);
    if (response.ok) return answer;
    const reference = options.referenceOf?.(response.headers, answer.json) ?? sentTraceId;
    return reference ? { ...answer, reference } : answer;
  } catch (cause) {
    span?.end();
    throw vantorError("vantor_unavailable", { reference: sentTraceId, cause });
  }
}

const limitOf = (askedMs = 0, usualMs = DEFAULT_TIMEOUT_MS) =>
  askedMs > 0 ? Math.min(Math.ceil(askedMs), LONGEST_TIMER_MS) : usualMs;

async function readResponse(response: Response, wanted: Exchange): Promise<VantorAnswer> {
  const { status, ok } = response;
  if (wanted.bytes && ok) {
    return { status, json: null, bytes: new Uint8Array(await response.arrayBuffer()) };
  }
  const text = await response.text();
  const json = jsonIn(text);
  // A proxy or a network's sign-in page may return 200 with a web page, which must not pass for "no
  // policies", "no artifacts" or "approved".
  if (ok && !wanted.text && json === undefined && text.trim()) {
    throw new Error("The response is no JSON.");
  }
  return { status, json: json ?? null, ...(wanted.text && { text }) };
}
