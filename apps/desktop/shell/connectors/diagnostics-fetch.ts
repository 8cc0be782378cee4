// Fetches a diagnostics report for the page. The main process must hold the whole body before it
// can pass it on, so both the time and the size are bounded.
import { BodyTooLargeError, readBodyWithin } from "@ombrelay/foundation/async/bounded-read";
import { firstOf } from "@ombrelay/foundation/async/first-of";
import type { FetchResult } from "@ombrelay/types/desktop/system";

const AGENT_CONTEXT_DIAGNOSTICS_RESPONSE_MAX_BYTES = 1024 * 1024;
const AGENT_CONTEXT_DIAGNOSTICS_REQUEST_TIMEOUT_MS = 30_000;

const MESSAGES = {
  agent_context_diagnostics_request_timed_out: "Agent context diagnostics request timed out.",
  agent_context_diagnostics_response_too_large:
    "Agent context diagnostics response exceeded the 1 MiB limit.",
};

const fetchError = (code: keyof typeof MESSAGES) =>
  Object.assign(new Error(MESSAGES[code]), { name: "AgentContextDiagnosticsFetchError", code });
const timedOut = () => fetchError("agent_context_diagnostics_request_timed_out");

/** Any status is a result. Without a deadline that lies ahead, nothing is sent. */
export async function fetchAgentContextDiagnosticsResponse(
  fetch: (url: string, init: RequestInit) => Promise<Response>,
  url: string,
  init: RequestInit,
  requestedDeadlineAtMs: unknown,
): Promise<FetchResult> {
  // A missing deadline becomes NaN and a null one becomes 0, a moment long past, so both end as a
  // timeout before a request is made. Infinity is refused as well.
  const leftMs = Number(requestedDeadlineAtMs) - Date.now();
  if (!Number.isFinite(leftMs) || leftMs <= 0) throw timedOut();

  const deadline = new AbortController();
  const { signal } = deadline;
  // The requested deadline can shorten the wait but never lengthen it: one 5 seconds ahead gives
  // 5,000 ms, one a minute ahead gives 30,000. This one timer covers the headers and the body,
  // since both waits get its signal.
  const timer = setTimeout(
    () => deadline.abort(),
    Math.min(leftMs, AGENT_CONTEXT_DIAGNOSTICS_REQUEST_TIMEOUT_MS),
  );
  try {
    const sent = fetch(url, { ...init, redirect: "error", signal });
    const response = await firstOf<Response, never>(sent, { signal });
    const { status, statusText, headers } = response;
    return { status, statusText, headers: [...headers], body: await readText(response, signal) };
  } catch (error) {
    // This comes first because an abort can surface as whatever error the fetch or the read
    // happens to throw, and the caller must still get the timeout's code.
    if (signal.aborted) throw timedOut();
    if (error instanceof BodyTooLargeError)
      throw fetchError("agent_context_diagnostics_response_too_large");
    throw error;
  } finally {
    clearTimeout(timer);
  }
}

async function readText(response: Response, signal: AbortSignal): Promise<string> {
  const maxBytes = AGENT_CONTEXT_DIAGNOSTICS_RESPONSE_MAX_BYTES;
  const declared = response.headers.get("content-length")?.trim() ?? "";
  // A declared length of 1,048,577 fails here, before the body is read. A header that is absent or
  // not purely digits falls through to the bounded read, which is given the same limit.
  if (/^\d+$/.test(declared) && Number(declared) > maxBytes) {
    // The cancel isn't awaited, and its own failure is swallowed so that it can't become an
    // unhandled rejection.
    response.body?.cancel().catch(() => {});
    throw new BodyTooLargeError();
  }
  return new TextDecoder().decode(await readBodyWithin(response, { maxBytes, signal }));
}
