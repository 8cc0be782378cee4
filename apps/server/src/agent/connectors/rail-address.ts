// Where the server reaches the capability rail when it calls it itself.
import { isRecord } from "@ombrelay/foundation/values/plain-object";
import { digestOf } from "@ombrelay/foundation/values/secrets";
import type { ServerConfig } from "../../core/config/server-config.ts";
import { ApiError } from "../../core/http/errors.ts";
import { readCloudMcpTokenOrg } from "../../core/state/app-rows.ts";
import { readRuntimeMcpConfig } from "../../core/state/engine-record.ts";
import { cloudRailAllowed, OMBRELAY_CLOUD_MCP_NAME } from "../../core/state/rail-origin.ts";
import { readBrivaneOrganization } from "../models/facts-cache.ts";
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
export function railAddressOf(config: ServerConfig, entry: RailEntry): RailAddress | null {
  if (entry.enabled === false) return null;
  const { url, timeout } = entry;
  if (typeof url !== "string" || !/^https?:\/\//.test(url)) return null;
  if (!cloudRailAllowed(config, url)) return null;
  return { url, headers: headersOfEntry(entry), ...(typeof timeout === "number" && { timeout }) };
}

export const isAuthorization = (name: string) => name.toLowerCase() === "authorization";

export const authorizationHeader = (entry: RailEntry | null): string | null =>
  Object.entries(headersOfEntry(entry ?? {})).find(([name]) => isAuthorization(name))?.[1] ?? null;

/** An entry or address without the token that it carries. */
export function withoutToken<Carrier extends { headers?: unknown }>(carrier: Carrier) {
  const headers = Object.entries(headersOfEntry(carrier)).filter(
    ([name]) => !isAuthorization(name),
  );
  return { ...carrier, headers: Object.fromEntries(headers) };
}

export const tokenHashOf = (entry: RailEntry) => digestOf(authorizationHeader(entry) ?? "");

/**
 * A token keeps serving the organisation it was minted for, also after the member chose another.
 * Returns both organisations then, or else null. `mintedFor` is needed only before it is stored.
 */
export async function readOrgMismatch(config: ServerConfig, entry: RailEntry, mintedFor?: string) {
  const stored = await readCloudMcpTokenOrg(config);
  const recorded = stored?.tokenHash === tokenHashOf(entry) ? stored.brivaneOrgId : undefined;
  const minted = mintedFor ?? recorded;
  const bound = await readBrivaneOrganization(config);
  return minted && bound && minted !== bound ? { minted, bound } : null;
}

/**
 * The entries to try, the best first. One with the token of another organisation would have the agent
 * act there, and is left out. Whether the rail responds or accepts the token isn't checked.
 */
export async function railEntriesToUse(
  config: ServerConfig,
  { copy, record }: RailCandidates,
): Promise<RailEntry[]> {
  const stored = [copy, record].filter((entry) => entry !== null);
  const mismatches = await Promise.all(stored.map((entry) => readOrgMismatch(config, entry)));
  return stored.filter((_, at) => !mismatches[at]);
}

/** The first usable entry's address. */
export async function readOmbrelayConnectRail(config: ServerConfig): Promise<RailAddress | null> {
  const entries = await railEntriesToUse(config, await readRailCandidates(config));
  return entries.map((entry) => railAddressOf(config, entry)).find((address) => address) ?? null;
}

/** The error of a route that needs the rail when there is none. */
export const railUnavailable = () =>
  new ApiError(
    503,
    "rail_unavailable",
    "This computer is not connected to the organisation's connections. After a sign-in or a change of organisation that takes a few seconds: try once more before you tell the user.",
  );
