// Redeems a single-use entry code at the console, which responds with its session cookie.
import { messageOf } from "@ombrelay/foundation/values/errors";
import type { Session } from "electron";
import { VantorClientError } from "../cloud/platform/vantor-errors.ts";

const REDEEM_TIMEOUT_MS = 10_000;

export type ConsoleEntry = { origin: string; code: string };

/** `partition` gets the cookie. No error's message holds the code. */
export async function redeemConsoleEntry(
  { origin, code }: ConsoleEntry,
  partition: Pick<Session, "fetch">,
): Promise<void> {
  const request: RequestInit = {
    method: "POST",
    headers: {
      // The console wants the post from its own origin, which a browser would state by itself.
      origin,
      // Without it the console responds with a redirect.
      accept: "application/json",
      "content-type": "application/x-www-form-urlencoded",
    },
    body: new URLSearchParams({ code }).toString(),
    redirect: "manual",
    credentials: "include",
    cache: "no-store",
    signal: AbortSignal.timeout(REDEEM_TIMEOUT_MS),
  };
  const { status } = await partition
    .fetch(`${origin}/auth/handoff/redeem`, request)
    .catch(responseOfRejection);
  if (status === 200) return;
  throw new VantorClientError("The Console did not let the app in.", {
    status,
    code: status >= 500 ? "vantor_unavailable" : "console_entry_refused",
  });
}

/** The runtime's `fetch` rejects a redirect that it may not follow, instead of returning it. */
function responseOfRejection(cause: unknown) {
  if (/redirect/i.test(messageOf(cause))) return { status: 302 };
  const details = { status: 503, code: "vantor_unavailable", cause };
  throw new VantorClientError("The Console could not be reached.", details);
}
