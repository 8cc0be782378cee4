// The sixteen checks, each a pure function of the evidence.
import type { Evidence } from "../evidence.ts";
import { AGENT_CONTEXT_DIAGNOSTIC_CHECK_IDS, type DiagnosticCheck } from "../report-schema.ts";
import { agentResolutionCheck, pluginCheck, promptCheck, toolPermissionsCheck } from "./agent.ts";
import { cloudCatalogCheck } from "./cloud-catalog.ts";
import { engineAgentCheck, engineConfigCheck, pluginToolsCheck } from "./engine.ts";
import type { Finding } from "./finding.ts";
import { mcpInventoryCheck, mcpStatusCheck, mcpSyncCheck } from "./mcp.ts";
import { organizationCheck } from "./organization.ts";
import {
  connectSteeringCheck,
  reportSafetyCheck,
  requestSafetyCheck,
  runtimeHealthCheck,
} from "./server.ts";

/**
 * Typed as a Record over the ids, so an id added to the schema doesn't compile until it has a
 * check here. The two inline functions hand on just the part of the evidence that their check
 * takes.
 */
const CHECKS: Record<DiagnosticCheck["id"], (evidence: Evidence) => Finding> = {
  "request-safety": requestSafetyCheck,
  "workspace-runtime": runtimeHealthCheck,
  "connect-steering-scope": connectSteeringCheck,
  "agent-resolution": agentResolutionCheck,
  "agent-prompt-markers": promptCheck,
  "agent-connect-tool-permissions": toolPermissionsCheck,
  "plugin-registration": pluginCheck,
  "mcp-inventory": mcpInventoryCheck,
  "engine-config": engineConfigCheck,
  "engine-agent": engineAgentCheck,
  "engine-plugin-tools": pluginToolsCheck,
  "engine-mcp-sync": mcpSyncCheck,
  "engine-mcp-status": mcpStatusCheck,
  "cloud-tool-catalog": ({ cloudProbe }) => cloudCatalogCheck(cloudProbe),
  "organization-connections": ({ request }) => organizationCheck(request),
  "report-safety": reportSafetyCheck,
};

/**
 * The report follows the order of the id list, not that of the table. The duration of 0 stands
 * before the spread, so a finding with its own time, such as the cloud catalogue's, replaces it. A
 * finding without one must leave the key out, since an explicit undefined would overwrite the 0.
 */
export const checksOf = (evidence: Evidence): DiagnosticCheck[] =>
  AGENT_CONTEXT_DIAGNOSTIC_CHECK_IDS.map((id) => ({ id, durationMs: 0, ...CHECKS[id](evidence) }));
