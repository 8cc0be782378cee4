// Decides whether the probe may send the rail's token, and where.

import { appVariable } from "@ombrelay/foundation/process/app-variables";
import { withoutTrailingSlashes } from "@ombrelay/foundation/values/addresses";
import { fieldsOf, isRecord } from "@ombrelay/foundation/values/plain-object";
import { isLoopbackUrl } from "../../../core/state/rail-origin.ts";

export const CLOUD_MCP_TERMINAL_PATH = "/mcp/agent";

const REGISTRATION_REFUSALS = {
  failed: "registration_failed",
  disabled: "registration_disabled",
  "needs-auth": "registration_needs_auth",
  "needs-client-registration": "registration_needs_client_registration",
  "not-recorded": "registration_not_recorded",
} as const;

export type ProbeSubject = {
  workspaceType: "local" | "remote";
  runtimeConfigAvailable: boolean;
  /** The rail's entry in the engine's record. */
  config: unknown;
  toolPolicyStatus: "available" | "denied" | "unavailable";
  toolPolicyProvenance: "authoritative-effective-engine" | "passive-static-subset" | "unavailable";
  registrationStatus: "connected" | keyof typeof REGISTRATION_REFUSALS;
  /** The JSON-RPC id of the tools/list request. */
  requestId: string;
  /** Whether the app already lets this address receive the token. */
  isVouched(address: string): boolean;
};

export type GuardCode = Extract<ReturnType<typeof admitProbe>, string>;
export type ProbeTarget = { url: string; authorization: string };

/** The address and the credential to use, or the code of the first reason not to ask. */
export function admitProbe(subject: ProbeSubject) {
  const { config: entry, toolPolicyStatus, registrationStatus } = subject;
  if (subject.workspaceType !== "local") return "remote_workspace_unavailable";
  if (!subject.runtimeConfigAvailable) return "runtime_config_unavailable";
  if (!isRecord(entry)) return "cloud_mcp_missing";
  if (entry.type !== "remote") return "cloud_mcp_not_remote";
  if (entry.enabled !== true) return "cloud_mcp_disabled";
  if (toolPolicyStatus === "denied") return "cloud_tool_policy_denied";
  // That no configuration file denies the tools isn't enough: the engine itself must have said so.
  const isFromEngine = subject.toolPolicyProvenance === "authoritative-effective-engine";
  if (toolPolicyStatus === "unavailable" || !isFromEngine) return "cloud_tool_policy_unavailable";

  const url = catalogEndpoint(entry.url);
  if (!url) return "invalid_endpoint";
  const isTrusted = isLoopbackUrl(url) || isListedAsTrusted(url) || subject.isVouched(url.href);
  if (!isTrusted) return "untrusted_endpoint";

  const credentials = Object.entries(fieldsOf(entry.headers)).filter(
    ([name]) => name.toLowerCase() === "authorization",
  );
  if (credentials.length > 1) return "duplicate_authorization";
  const authorization = credentials[0]?.[1];
  if (!isBearerValue(authorization)) return "credential_missing";

  if (registrationStatus !== "connected") return REGISTRATION_REFUSALS[registrationStatus];
  if (!/^[\w.:-]{1,128}$/.test(subject.requestId)) return "invalid_endpoint";
  return { url: url.href, authorization } satisfies ProbeTarget;
}

const isBearerValue = (value: unknown): value is string =>
  typeof value === "string" && value.length <= 8192 && /^Bearer [\w.~+/-]+=*$/.test(value);

/** Only an address that the parser reads as it is written, so that nothing can hide in it. */
function catalogEndpoint(value: unknown): URL | undefined {
  const text = typeof value === "string" ? value.trim() : "";
  if (text.length > 2048 || /[?#]/.test(text)) return undefined;
  const url = URL.parse(text);
  if (!url?.pathname.endsWith(CLOUD_MCP_TERMINAL_PATH)) return undefined;
  const isSecure = url.protocol === "https:" || (url.protocol === "http:" && isLoopbackUrl(url));
  // An origin holds no user information, so this refuses that too.
  return isSecure && text.slice(0, -url.pathname.length) === url.origin ? url : undefined;
}

/** An entry counts only when it is written exactly as an origin. */
const isListedAsTrusted = ({ origin }: URL) =>
  (appVariable("OMBRELAY_AGENT_DIAGNOSTICS_TRUSTED_ORIGINS") ?? "")
    .split(",")
    .some((entry) => withoutTrailingSlashes(entry.trim()) === origin);
