// Where the capability rail may point. Whoever serves its address receives the member's token, and
// the skills it lists count as the organisation's own.
import { isDevelopmentRun } from "@ombrelay/foundation/process/app-variables";
import { isRecord } from "@ombrelay/foundation/values/plain-object";
import { OMBRELAY_CLOUD_MCP_NAME } from "@ombrelay/types/mcp-tool-names";
import type { ServerConfig } from "../config/server-config.ts";
import { ApiError } from "../http/errors.ts";

export { OMBRELAY_CLOUD_MCP_NAME };

type VouchingServer = Pick<ServerConfig, "tesselApiOrigins">;

/** Goes by the name alone: a name under "localhost" may resolve to another computer. */
export const isLoopbackUrl = ({ hostname }: URL): boolean =>
  /^(localhost|\[::1\]|127(\.\d{1,3}){3})$/.test(hostname);

/** Whether the address may receive the member's token. Not cached, since the list may change. */
export function cloudRailAllowed(config: VouchingServer, address: string): boolean {
  const url = URL.parse(address);
  if (!url || !["https:", "http:"].includes(url.protocol) || url.username || url.password) {
    return false;
  }
  const vouched = config.tesselApiOrigins?.() ?? [];
  return (
    vouched.some((origin) => URL.parse(origin)?.origin === url.origin) ||
    (isDevelopmentRun() && isLoopbackUrl(url))
  );
}

/** Whether an entry of the rail's name is switched off or leads to an allowed address. */
export function cloudRailVouched(config: VouchingServer, entry: unknown): boolean {
  if (!isRecord(entry)) return false;
  if (entry.enabled === false) return true;
  const { type, url } = entry;
  return type === "remote" && typeof url === "string" && cloudRailAllowed(config, url);
}

/** Rejects a change that would send the token elsewhere. An unchanged entry is not checked. */
export function assertCloudRailWritable(config: VouchingServer, before: unknown, after: unknown) {
  if (after === undefined || after === null) return;
  if (JSON.stringify(after) === JSON.stringify(before) || cloudRailVouched(config, after)) return;
  throw new ApiError(
    400,
    "invalid_mcp_config",
    `${OMBRELAY_CLOUD_MCP_NAME} must be a remote MCP server on the Brivane Plenvo Console's own origin`,
  );
}

/**
 * The record without a rail entry whose address isn't allowed. The stored record keeps the entry,
 * since the address may be allowed again.
 */
export function withoutUnvouchedRail<Stored extends { mcp?: Record<string, unknown> }>(
  config: VouchingServer,
  record: Stored,
): Stored {
  const { mcp } = record;
  if (!mcp || !Object.hasOwn(mcp, OMBRELAY_CLOUD_MCP_NAME)) return record;
  const { [OMBRELAY_CLOUD_MCP_NAME]: rail, ...others } = mcp;
  return cloudRailVouched(config, rail) ? record : { ...record, mcp: others };
}
