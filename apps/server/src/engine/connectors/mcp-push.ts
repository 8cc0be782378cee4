// Sends one MCP server to the running engine, which adds or replaces it and connects to it.

import { setTimeout as wait } from "node:timers/promises";
import { readBodyWithin } from "@ombrelay/foundation/async/bounded-read";
import type { AppVariable } from "@ombrelay/foundation/process/app-variables";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import type {
  EngineMcpRegistration,
  EngineMcpSyncFailure,
} from "../../core/config/engine-findings.ts";
import { loopbackFetch } from "../../core/http/outbound.ts";
import { normalizeEngineMcpRegistrationStatus } from "./mcp-evidence.ts";

const ENGINE_MCP_REGISTRATION_RESPONSE_MAX_BYTES = 64 * 1024;
export const ENGINE_MCP_CALL_TIMEOUT_MS = 15_000;
/** How long the engine waits for a server's answer, unless its entry says otherwise. */
const ENGINE_MCP_WAIT_MS = 60_000;

const ATTEMPTS = 2;

/** The delay before a server's second attempt. */
const engineMcpSyncRetryDelayMs = () => delaySetBy("OMBRELAY_MCP_SYNC_RETRY_DELAY_MS", 750);

/** The delay before a whole sync is retried. */
export const engineMcpDeferredSyncDelayMs = () =>
  delaySetBy("OMBRELAY_MCP_SYNC_DEFERRED_DELAY_MS", 12_000);

/** The variable's value in milliseconds. An empty value means no delay. */
function delaySetBy(variable: AppVariable, usualMs: number): number {
  const ms = Number(process.env[variable] ?? usualMs);
  return Number.isFinite(ms) && ms >= 0 ? ms : usualMs;
}

/** Whether a retry may help: a 4xx will repeat, but a busy or unreachable engine may recover. */
export const hasRetryableMcpSyncFailure = (failures: readonly EngineMcpSyncFailure[]): boolean =>
  failures.some(({ status }) => status === undefined || status >= 500);

/**
 * Never throws: an error is returned as the registration's `failure`. `onPost` is called after each
 * attempt.
 */
export async function postMcpEntryWithRetry(
  address: URL,
  headers: Record<string, string>,
  name: string,
  entry: unknown,
  onPost?: (isAccepted: boolean) => void,
): Promise<EngineMcpRegistration> {
  for (let attempt = 1; ; attempt += 1) {
    const registration = await postMcpEntry(address, headers, name, entry);
    const { failure } = registration;
    onPost?.(!failure);
    if (!failure || !hasRetryableMcpSyncFailure([failure]) || attempt === ATTEMPTS) {
      return registration;
    }
    await wait(engineMcpSyncRetryDelayMs());
  }
}

/**
 * The engine may answer only once it has connected the server. A program that is downloaded at its first
 * start takes a while, and another post would start it anew.
 */
function limitFor(config: unknown): number {
  const { type, timeout } = fieldsOf(config);
  if (type !== "local") return ENGINE_MCP_CALL_TIMEOUT_MS;
  return ENGINE_MCP_CALL_TIMEOUT_MS + (Number(timeout) || ENGINE_MCP_WAIT_MS);
}

async function postMcpEntry(
  address: URL,
  headers: Record<string, string>,
  name: string,
  config: unknown,
): Promise<EngineMcpRegistration> {
  const failed = (message: string, status?: number): EngineMcpRegistration => ({
    name,
    status: "failed",
    source: "transport_failure",
    failure: { name, ...(status && { status }), registrationStatus: "failed", message },
  });
  let response: Response;
  try {
    response = await loopbackFetch(address, {
      method: "POST",
      headers: { ...headers, "content-type": "application/json" },
      body: JSON.stringify({ name, config }),
      signal: AbortSignal.timeout(limitFor(config)),
    });
  } catch {
    return failed("OpenCode MCP registration request failed");
  }
  if (!response.ok) {
    await response.body?.cancel().catch(() => {});
    return failed("OpenCode rejected the MCP registration request", response.status);
  }
  const status = await reportedStatus(response, name);
  return status ? { name, status, source: "engine_status" } : { name };
}

/**
 * The server's status in the response. The engine has accepted the server even if this can't be
 * read.
 */
async function reportedStatus(response: Response, name: string) {
  try {
    const maxBytes = ENGINE_MCP_REGISTRATION_RESPONSE_MAX_BYTES;
    const answer = fieldsOf(JSON.parse(String(await readBodyWithin(response, { maxBytes }))));
    return normalizeEngineMcpRegistrationStatus(fieldsOf(answer[name]).status);
  } catch {
    return undefined;
  }
}
