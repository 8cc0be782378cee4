// What the running engine reported about the MCP servers it was given. It decides whether a request
// with the member's credentials may go out, so a record that is stale or no longer matches counts
// as absent.

import { appVariable } from "@ombrelay/foundation/process/app-variables";
import { steadyNow } from "@ombrelay/foundation/values/steady-clock";
import type {
  EngineMcpRegistration,
  EngineMcpRegistrationRecord,
  EngineMcpRegistrationStatus,
  EngineMcpSyncState,
} from "../../core/config/engine-findings.ts";
import type { ServerConfig } from "../../core/config/server-config.ts";
import type { WorkspaceInfo } from "../../core/config/workspace-info.ts";
import { mcpRegistrationFingerprint } from "./mcp-fingerprint.ts";
import {
  engineMcpEvidence,
  type HeldState,
  trustedOpencodeProcessIdentity,
} from "./mcp-server-state.ts";

const STATUS_BY_ENGINE_WORD: ReadonlyMap<unknown, EngineMcpRegistrationStatus> = new Map([
  ["connected", "connected"],
  ["disabled", "disabled"],
  ["failed", "failed"],
  ["needs_auth", "needs-auth"],
  ["needs_client_registration", "needs-client-registration"],
]);

/** Undefined for an unknown status. */
export const normalizeEngineMcpRegistrationStatus = (word: unknown) =>
  STATUS_BY_ENGINE_WORD.get(word);

type SyncResult = {
  /** The connection and the engine process as they were when the sync began. */
  connectionIdentity: string;
  processIdentity: string | undefined;
  /** The servers as they are stored, which may differ from what the engine was given. */
  entries: Readonly<Record<string, unknown>>;
  registrations: readonly EngineMcpRegistration[];
  /** Whether these are all the servers there are. */
  replace: boolean;
};

export function recordEngineMcpSyncResult(
  config: ServerConfig,
  held: HeldState,
  workspace: WorkspaceInfo,
  { connectionIdentity, processIdentity, entries, registrations, replace }: SyncResult,
): void {
  // Checked first, since it clears all evidence when the engine turns out to have exited.
  const processNow = trustedOpencodeProcessIdentity(config, workspace);
  const evidence = engineMcpEvidence(config, held, workspace);
  if (evidence?.connectionIdentity !== connectionIdentity) return;

  const earlier = replace ? [] : (evidence.sync?.failures ?? []);
  const failures = [
    ...earlier.filter(({ name }) => !Object.hasOwn(entries, name)),
    ...registrations.flatMap(({ failure }) => failure ?? []),
  ];
  evidence.sync = { status: failures.length > 0 ? "failed" : "ok", at: Date.now(), failures };

  const isSameProcess = processNow !== undefined && processNow === processIdentity;
  if (replace || !isSameProcess) evidence.registrations.clear();
  if (!isSameProcess) return;
  for (const registration of registrations) {
    keepRegistration(evidence.registrations, registration, entries[registration.name]);
  }
}

/** Returns whether there was anything to keep. */
function keepRegistration(
  records: Map<string, EngineMcpRegistrationRecord>,
  { name, status, source }: EngineMcpRegistration,
  entry: unknown,
): boolean {
  records.delete(name);
  const fingerprint = mcpRegistrationFingerprint(entry);
  if (!status || !source || !fingerprint) return false;
  records.set(name, { status, source, fingerprint, recordedAt: steadyNow() });
  return true;
}

/** Takes the status that the engine lists for a server now; returns whether it was recorded. */
export function refreshEngineMcpRegistrationFromLiveStatus(
  config: ServerConfig,
  workspace: WorkspaceInfo,
  name: string,
  entry: unknown,
  liveStatus: unknown,
): boolean {
  const status = normalizeEngineMcpRegistrationStatus(liveStatus);
  const isTrusted = trustedOpencodeProcessIdentity(config, workspace) !== undefined;
  const evidence = engineMcpEvidence(config, undefined, workspace);
  if (!status || !isTrusted || !evidence) return false;
  return keepRegistration(evidence.registrations, { name, status, source: "engine_status" }, entry);
}

export function deleteEngineMcpRegistration(
  config: ServerConfig,
  held: HeldState,
  workspace: WorkspaceInfo,
  name: string,
): void {
  engineMcpEvidence(config, held, workspace)?.registrations.delete(name);
}

export const engineMcpSyncStateInState = (
  config: ServerConfig,
  held: HeldState,
  workspace: WorkspaceInfo,
): EngineMcpSyncState | null => engineMcpEvidence(config, held, workspace)?.sync ?? null;

export type EngineMcpRegistrationInspection = {
  status: EngineMcpRegistrationStatus | "not-recorded";
  source: EngineMcpRegistrationRecord["source"] | null;
  recordAgeMs: number | null;
};

/** What is known of a server, given its settings as they are stored now. */
export function inspectEngineMcpRegistrationInState(
  config: ServerConfig,
  held: HeldState,
  workspace: WorkspaceInfo,
  name: string,
  entry: unknown,
): EngineMcpRegistrationInspection {
  const isTrusted = trustedOpencodeProcessIdentity(config, workspace) !== undefined;
  const records = engineMcpEvidence(config, held, workspace)?.registrations;
  const record = isTrusted ? records?.get(name) : undefined;
  if (record) {
    const { status, source, fingerprint, recordedAt } = record;
    const recordAgeMs = steadyNow() - recordedAt;
    const isFresh = recordAgeMs <= engineMcpRegistrationMaxAgeMs();
    if (isFresh && fingerprint === mcpRegistrationFingerprint(entry)) {
      return { status, source, recordAgeMs };
    }
  }
  records?.delete(name);
  return { status: "not-recorded", source: null, recordAgeMs: null };
}

export const ENGINE_MCP_REGISTRATION_MAX_AGE_MS = 15 * 60_000;

/** A variable can make it shorter, never longer. */
export function engineMcpRegistrationMaxAgeMs(): number {
  const asked = Number(appVariable("OMBRELAY_MCP_REGISTRATION_MAX_AGE_MS"));
  const longest = ENGINE_MCP_REGISTRATION_MAX_AGE_MS;
  return asked >= 1 ? Math.min(Math.round(asked), longest) : longest;
}
