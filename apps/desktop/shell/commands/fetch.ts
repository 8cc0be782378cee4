// Fetches a public address for the page, through the system's proxy and certificate store.

import { LONGEST_TIMER_MS } from "@ombrelay/foundation/async/timers";
import { fieldsOf, isRecord } from "@ombrelay/foundation/values/plain-object";
import type { FetchCommands } from "@ombrelay/types/desktop/system";
import { trimmedText } from "../bridge/arguments.ts";
import type { Handlers } from "../bridge/handlers.ts";
import { refusesAuthorization } from "../connectors/authorize-probe.ts";
import { fetchAgentContextDiagnosticsResponse } from "../connectors/diagnostics-fetch.ts";
import { assertFetchableUrl } from "../system/fetch-policy.ts";

/**
 * Spread after the other fields in both places of use, so these values win over the init that
 * refusesAuthorization passes.
 */
const ANONYMOUS = { credentials: "omit", cache: "no-store" } as const;

type Needs = {
  fetch(url: string, init: RequestInit): Promise<Response>;
  /** For runs with the eval probes on, whose own servers are plain http on this computer. */
  allowLoopback: boolean;
};

export function createFetchCommands(needs: Needs): Handlers<FetchCommands, unknown> {
  const { fetch, allowLoopback } = needs;
  // The fetch gets the href of the checked URL, not the text that the page sent, so what was
  // checked is what is requested.
  const allowed = (address: string) => assertFetchableUrl(address, { allowLoopback }).href;

  return {
    async __fetch(_event, address, options) {
      const url = allowed(trimmedText(address));
      const { agentContextDiagnostics: bounds } = fieldsOf(options);
      // Only a record counts as bounds. The deadline goes along beside the request, whose own
      // timeoutMs still becomes an abort signal in requestOf.
      if (isRecord(bounds)) {
        return fetchAgentContextDiagnosticsResponse(
          fetch,
          url,
          requestOf(options),
          bounds.deadlineAtMs,
        );
      }
      const response = await fetch(url, requestOf(options));
      const { status, statusText, headers } = response;
      // A Response can't be cloned across to the page, so its headers become name and value pairs
      // and its body is read whole as text.
      return { status, statusText, headers: [...headers], body: await response.text() };
    },

    // The address check sits inside the callback, so it runs for each request of the probe, not
    // just for the first address.
    mcpAuthorizeRefused: (_event, address) =>
      refusesAuthorization(
        (url, init) => fetch(allowed(url), { ...init, ...ANONYMOUS }),
        String(address ?? ""),
      ),
  };
}

function requestOf(options: unknown): RequestInit {
  const { method, headers, body, timeoutMs } = fieldsOf(options);
  // Zero, a negative number, NaN and Infinity all mean no limit. A fraction is rounded up, so 0.4
  // waits 1 ms and not 0, and LONGEST_TIMER_MS caps the rest.
  const hasLimit = typeof timeoutMs === "number" && Number.isFinite(timeoutMs) && timeoutMs > 0;
  return {
    ...(typeof method === "string" && { method }),
    ...(isRecord(headers) && { headers: headers as Record<string, string> }),
    ...(typeof body === "string" && { body }),
    ...(hasLimit && {
      signal: AbortSignal.timeout(Math.min(Math.ceil(timeoutMs), LONGEST_TIMER_MS)),
    }),
    ...ANONYMOUS,
    // A redirect could lead to any address that the policy refuses.
    redirect: "error",
  };
}
