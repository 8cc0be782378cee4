// The runtime's network client, made of Node's: a partition's cookies, and Chromium's error names.
import type { Faults } from "../faults.ts";
import { cookieHeader, storeCookies } from "./cookies.ts";
import type { Partition } from "./sessions.ts";

export type FetchJob = {
  partition: Partition;
  faults: Faults;
  request: Request;
  usesCookies: boolean;
  /** Called before each redirect is followed; throws to refuse it. */
  onRedirect(response: Response, next: { url: string; method: string }): void;
};

/**
 * Hops 0 to 20 make 21 requests at most, so twenty redirects are followed and the next one fails.
 */
const MAX_REDIRECTS = 20;
const REDIRECTS = new Set([301, 302, 303, 307, 308]);

/**
 * The first match wins, so the order matters: CERT_HAS_EXPIRED would also fit the general CERT
 * pattern further down and must be tested before it.
 */
const ERROR_NAMES: [RegExp, string][] = [
  [/^(ENOTFOUND|EAI_)/, "NAME_NOT_RESOLVED"],
  [/^ECONNREFUSED$/, "CONNECTION_REFUSED"],
  [/^(ECONNRESET|EPIPE)$/, "CONNECTION_RESET"],
  [/^UND_ERR_SOCKET$/, "CONNECTION_CLOSED"],
  [/TIMEDOUT|TIMEOUT/, "CONNECTION_TIMED_OUT"],
  [/UNREACH$/, "ADDRESS_UNREACHABLE"],
  [/CERT_ALTNAME/, "CERT_COMMON_NAME_INVALID"],
  [/^CERT_(HAS_EXPIRED|NOT_YET_VALID)$/, "CERT_DATE_INVALID"],
  [/CERT|UNABLE_TO_VERIFY/, "CERT_AUTHORITY_INVALID"],
  [/^ERR_SSL/, "SSL_PROTOCOL_ERROR"],
];

/**
 * Follows redirects itself, hop by hop, so that the jar is asked and updated for each address and
 * the caller can refuse a hop.
 */
export async function fetchInPartition(job: FetchJob): Promise<Response> {
  const { request } = job;
  // Tested before anything else, so a simulated loss of the network touches neither cookies nor
  // servers.
  if (job.faults.has("offline")) throw new Error("net::ERR_INTERNET_DISCONNECTED");
  const headers = new Headers(request.headers);
  if (!headers.has("user-agent")) headers.set("user-agent", job.partition.session.getUserAgent());
  let [url, method] = [new URL(request.url), request.method];
  // Read whole, because a redirect may ask for it again.
  let body = request.body && (await request.arrayBuffer());

  for (let hop = 0; hop <= MAX_REDIRECTS; hop++) {
    // `fetchOnce` writes the cookie header into what it gets. The copy keeps one address's cookies
    // from going along to the next.
    const response = await fetchOnce(job, url, { method, headers: new Headers(headers), body });
    const location = response.headers.get("location");
    if (!REDIRECTS.has(response.status) || location === null) return response;
    // The body of a redirect is never read; cancelling it frees the connection.
    await response.body?.cancel();
    // The location may be relative, so it is resolved against the address that sent it.
    const next = new URL(location, url);
    // A POST answered by 302 goes on as GET without its body, while 307 and 308 repeat the method
    // and the body.
    if (response.status === 303 || (response.status < 303 && method === "POST")) {
      [method, body] = ["GET", null];
      headers.delete("content-type");
    }
    // What the caller put in these headers was meant for the first origin. Cookies from the jar
    // aren't affected, as they are looked up again for each hop.
    if (next.origin !== url.origin)
      for (const name of ["authorization", "cookie"]) headers.delete(name);
    job.onRedirect(response, { url: next.href, method });
    url = next;
  }
  throw new Error("net::ERR_TOO_MANY_REDIRECTS");
}

async function fetchOnce(job: FetchJob, url: URL, init: RequestInit & { headers: Headers }) {
  const { partition, usesCookies } = job;
  const { signal } = job.request;
  const cookies = usesCookies && (await cookieHeader(partition, url));
  // Cookies from the jar replace a header given by the caller; if none fit, the caller's stays.
  if (cookies) init.headers.set("cookie", cookies);
  const response = await fetch(url, { ...init, signal, redirect: "manual" }).catch((error) => {
    // An abort keeps its own error, so it isn't mistaken for a failed network.
    if (signal.aborted) throw error;
    // Node puts the system's code on the cause. If there is none, the text "undefined" fits no
    // pattern and the name becomes FAILED.
    const code = String(error.cause?.code);
    const name = ERROR_NAMES.find(([pattern]) => pattern.test(code))?.[1] ?? "FAILED";
    throw new Error(`net::ERR_${name}`, { cause: error });
  });
  // Awaited, and done for redirects too, so a cookie set by one hop is in the jar when the next
  // one asks.
  if (usesCookies) await storeCookies(partition, url, response.headers.getSetCookie());
  return response;
}

/** The real runtime's `fetch` never returns a redirect, not even in the mode "manual". */
export function refuseRedirect(mode: string): void {
  // Any other mode, such as "follow", passes without an error and lets the redirect go on.
  if (mode === "manual") throw new Error("Redirect was cancelled");
  if (mode === "error") throw new Error("Attempted to redirect, but redirect policy was 'error'");
}
