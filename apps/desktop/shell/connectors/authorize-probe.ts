// Asks a connector's sign-in page once before the browser is sent there. A server that refuses the
// engine's return address responds with a bare error, which the browser would show the member raw.
import { randomBytes } from "node:crypto";

const TIMEOUT_MS = 5000;

/** Never throws: when in doubt it returns false, and the browser is opened. */
export async function refusesAuthorization(
  fetch: (url: string, init: RequestInit) => Promise<Response>,
  authorizeUrl: string,
  timeoutMs = TIMEOUT_MS,
): Promise<boolean> {
  try {
    const url = new URL(authorizeUrl);
    // Values of its own keep any sign-in that the probe starts apart from the member's.
    for (const name of ["state", "code_challenge"]) {
      url.searchParams.set(name, randomBytes(32).toString("base64url"));
    }
    const signal = AbortSignal.timeout(timeoutMs);
    return isAuthorizeRefusal(await fetch(url.href, { redirect: "manual", signal }));
  } catch {
    return false;
  }
}

/** By RFC 6749, 4.1.2.1, a server reports a bad return address itself instead of redirecting. */
function isAuthorizeRefusal({ status, headers, body }: Response): boolean {
  body?.cancel().catch(() => {});
  return status === 400 && !/html/i.test(headers.get("content-type") ?? "");
}
