// Where the server reaches the capability rail when it calls it itself.
import { isRecord } from "@ombrelay/foundation/values/plain-object";
import type { ServerConfig } from "../../core/config/server-config.ts";
import { ApiError } from "../../core/http/errors.ts";
import { readRuntimeMcpConfig } from "../../core/state/engine-record.ts";
import { cloudRailAllowed, OMBRELAY_CLOUD_MCP_NAME } from "../../core/state/rail-origin.ts";
import { readConnectCloudMcp } from "./connect-state.ts";
import { headersOfEntry } from "./mcp-http.ts";

export type RailEntry = Record<string, unknown>;

export type RailAddress = {
  url: string;
  /** They carry the agent's token. */
  headers: Record<string, string>;
  /** How long the entry lets one call run, in milliseconds. */
  timeout?: number;
};

/** The two places that hold the rail's entry: the Connect state's copy, and the engine's record. */
export type RailCandidates = { copy: RailEntry | null; record: RailEntry | null };

export async function readRailCandidates(config: ServerConfig): Promise<RailCandidates> {
  const copy = await readConnectCloudMcp(config);
  const stored = await readRuntimeMcpConfig(config, OMBRELAY_CLOUD_MCP_NAME);
  const record = isRecord(stored) ? stored : null;
  // The member switches off only the record's entry.
  return { copy: record?.enabled === false ? null : copy, record };
}

/** Null for an entry that is switched off, or whose address must not receive the token. */
export function railAddressOf(config: ServerConfig, entry: RailEntry | null): RailAddress | null {
  if (!entry || entry.enabled === false) return null;
  const { url, timeout } = entry;
  if (typeof url !== "string" || !/^https?:\/\//.test(url)) return null;
  if (!cloudRailAllowed(config, url)) return null;
  return { url, headers: headersOfEntry(entry), ...(typeof timeout === "number" && { timeout }) };
}

/** The first usable entry. It doesn't check that the rail responds or accepts the token. */
export async function readOmbrelayConnectRail(config: ServerConfig): Promise<RailAddress | null> {
  const { copy, record } = await readRailCandidates(config);
  return railAddressOf(config, copy) ?? railAddressOf(config, record);
}

/** The error of a route that needs the rail when there is none. */
export const railUnavailable = () =>
  new ApiError(
    503,
    "rail_unavailable",
    "This computer is not connected to the organisation's connections.",
  );
