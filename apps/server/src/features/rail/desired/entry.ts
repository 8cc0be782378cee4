// The rail's entry in the engine's record: normalised, checked, and redacted for reports.

import { withoutTrailingSlashes } from "@ombrelay/foundation/values/addresses";
import { fieldsOf, isRecord } from "@ombrelay/foundation/values/plain-object";
import { nonBlank, textOf } from "@ombrelay/foundation/values/texts";
import { sanitizeDiagnosticText } from "../../../agent/connectors/diagnostic-text.ts";
import { headersOfEntry } from "../../../agent/connectors/mcp-http.ts";
import {
  authorizationHeader,
  isAuthorization,
  type RailEntry,
} from "../../../agent/connectors/rail-address.ts";
import type { ServerConfig } from "../../../core/config/server-config.ts";
import { invalidPayload } from "../../../core/http/errors.ts";
import { cloudRailAllowed } from "../../../core/state/rail-origin.ts";
import { type CloudMcpFailure, failure } from "../health/failure.ts";
import { ENTRY_FAILURES } from "../health/failure-rows.ts";

/** The address without trailing slashes; null when it can't be the rail's. */
export function normalizeCloudEndpointUrl(text: string): string | null {
  // `URL.parse` returns null for text that is no address, where the constructor would throw. It
  // also ignores spaces around the address.
  const url = URL.parse(text);
  if (!url || !["http:", "https:"].includes(url.protocol) || url.search || url.hash) return null;
  // Has to come before the test of the ending: "/api/mcp/agent///" becomes "/api/mcp/agent" and
  // passes, while "/api/mcp/agents" still fails.
  url.pathname = withoutTrailingSlashes(url.pathname);
  return url.pathname.endsWith("/mcp/agent") ? url.href : null;
}

/** A proposed entry, reduced to the fields that the rail uses. */
export function normalizeCloudMcpConfig(proposed: unknown): RailEntry {
  if (!isRecord(proposed)) throw invalidPayload("config is required");
  const { type, enabled, timeout } = proposed;
  const url = nonBlank(proposed.url);
  const headers = headersOfEntry(proposed);
  // True becomes an empty object so that it survives the filter below. The strict check then
  // reports OAuth as "configured"; dropped here, it would be reported as "missing".
  const oauth = proposed.oauth === true ? {} : proposed.oauth;
  // A field of the wrong kind is left out, not corrected or refused. The strict check finds the
  // gap afterwards and names it.
  return canonicalizeCloudMcpConfig({
    type: type ?? "remote",
    ...(url && { url }),
    ...(typeof enabled === "boolean" && { enabled }),
    ...(Object.keys(headers).length > 0 && { headers }),
    ...((oauth === false || isRecord(oauth)) && { oauth }),
    ...(Number.isFinite(timeout) && { timeout }),
  });
}

const endpointOf = ({ url }: RailEntry) => normalizeCloudEndpointUrl(nonBlank(url) ?? "");

/**
 * An address that can't be the rail's is left as it stands, so that the strict check can report
 * it. Stored entries pass through here too, which gives an address with and without trailing
 * slashes the same revision.
 */
export function canonicalizeCloudMcpConfig(entry: RailEntry): RailEntry {
  const url = endpointOf(entry);
  return url ? { ...entry, url } : entry;
}

/** The first thing that is wrong with the entry, or null. */
export function strictCloudMcpDesiredConfigProblem(
  entry: RailEntry,
  config: Pick<ServerConfig, "tesselApiOrigins">,
): CloudMcpFailure | null {
  // An absent `enabled` becomes null, so that the failure's details still show the field.
  const { type, enabled = null, oauth } = entry;
  if (type !== "remote") return failure(ENTRY_FAILURES.notRemote, { type: textOf(type) ?? null });
  if (enabled !== true) return failure(ENTRY_FAILURES.disabled, { enabled });
  const url = endpointOf(entry);
  if (!url) return failure(ENTRY_FAILURES.badUrl, { url: textOf(entry.url) ?? null });
  // Comes after the address check because it needs the normalised address, and because `new URL`
  // below would throw on text that doesn't parse.
  if (!cloudRailAllowed(config, url)) {
    // Only the origin is reported, which leaves out a user name or password written into the
    // address.
    return failure(ENTRY_FAILURES.foreignOrigin, { origin: new URL(url).origin });
  }
  // A header that holds only spaces counts as missing.
  if (!authorizationHeader(entry)?.trim()) return failure(ENTRY_FAILURES.noToken);
  // OAuth has to be switched off explicitly. An entry that doesn't mention it is refused as well,
  // with "missing" in the details.
  if (oauth === false) return null;
  return failure(ENTRY_FAILURES.oauth, { oauth: oauth === undefined ? "missing" : "configured" });
}

/** The entry as reports show it: no header's value appears. */
export function redactedConfig({ url, enabled, oauth, timeout, headers }: RailEntry) {
  // Sorted, so that two reports of the same entry don't differ by the order of its headers.
  const names = Object.keys(fieldsOf(headers)).sort();
  return {
    type: "remote",
    url: sanitizeDiagnosticText(textOf(url) ?? ""),
    ...(typeof enabled === "boolean" && { enabled }),
    ...(typeof oauth === "boolean" && { oauth }),
    ...(isRecord(oauth) && { oauth: "configured" }),
    ...(typeof timeout === "number" && { timeout }),
    ...(isRecord(headers) && {
      headers: {
        keys: names.map(sanitizeDiagnosticText),
        authorizationPresent: names.some(isAuthorization),
      },
    }),
  };
}
