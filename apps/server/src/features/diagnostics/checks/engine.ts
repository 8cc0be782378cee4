// The checks of what the engine answered.
import type { Evidence } from "../evidence.ts";
import { CHECK_ENGINE, type Finding, outcome } from "./finding.ts";

/**
 * Passes as soon as there is a snapshot, whatever it contains; the other checks judge the
 * contents. The details give counts and flags in place of the configuration itself.
 */
export function engineConfigCheck({ engine }: Evidence): Finding {
  const { snapshot, durationMs } = engine;
  if (!snapshot) return engineReadUnavailableCheck(engine, "effective configuration");
  return {
    ...outcome(
      "passed",
      "observed",
      "effective_engine_config_observed",
      "opencode-engine",
      "The selected engine returned its effective merged configuration.",
    ),
    details: {
      engineApiReadPerformed: true,
      defaultAgentPresent: snapshot.defaultAgent !== null,
      effectivePluginCount: snapshot.pluginSpecs.length,
      effectiveMcpCount: snapshot.mcps.length,
      rawConfigurationIncluded: false,
    },
    durationMs,
  };
}

const AGENT_RESOLVED = outcome(
  "passed",
  "observed",
  "effective_ombrelay_agent_observed",
  "opencode-engine",
  "The selected engine resolved the Ombrelay agent.",
);
/**
 * `agentResolutionCheck` uses the same code for a missing agent but names the engine as owner, so
 * one report can hold the code twice with different owners.
 */
const AGENT_MISSING = outcome(
  "failed",
  "observed",
  "effective_ombrelay_agent_missing",
  "ombrelay-server",
  "The selected engine did not resolve an Ombrelay agent.",
  "Restore the Ombrelay runtime agent injection and restart the selected workspace engine.",
);

/**
 * Asks only whether the agent was resolved. A hidden agent passes here and fails in
 * `agentResolutionCheck`. In the details, a `permissionRuleCount` of null means that there is no
 * agent, while 0 means an agent without rules.
 */
export function engineAgentCheck({ engine }: Evidence): Finding {
  if (!engine.snapshot) return engineReadUnavailableCheck(engine, "effective agent list");
  const { agents, appAgent } = engine.snapshot;
  return {
    ...(appAgent ? AGENT_RESOLVED : AGENT_MISSING),
    details: {
      engineApiReadPerformed: true,
      effectiveAgentCount: agents.length,
      ombrelayAgentPresent: appAgent !== undefined,
      ombrelayAgentHidden: appAgent?.hidden ?? null,
      permissionRuleCount: appAgent?.permission.length ?? null,
      rawPromptIncluded: false,
    },
    durationMs: engine.durationMs,
  };
}

/**
 * Has a key for each engine status but "observed", which `engineReadUnavailableCheck` has to map
 * before the lookup.
 */
const UNAVAILABLE_CODES = {
  "not-configured": "engine_endpoint_not_configured",
  "not-supplied": "engine_diagnostics_reader_unavailable",
  unavailable: "engine_diagnostics_request_failed",
  invalid: "engine_diagnostics_response_invalid",
};

/**
 * Shared by the two checks that need a snapshot, and called when there is none. `subject`
 * completes the message, and the action depends on whether an engine is configured at all.
 */
function engineReadUnavailableCheck(
  { status, isConfigured, wasAsked, durationMs }: Evidence["engine"],
  subject: string,
): Finding {
  // A status of "observed" without a snapshot is coded as an invalid response. The details keep
  // the status as it was.
  return {
    ...outcome(
      "warning",
      "unavailable",
      UNAVAILABLE_CODES[status === "observed" ? "invalid" : status],
      "opencode-engine",
      `The selected engine's ${subject} could not be safely observed.`,
      isConfigured
        ? CHECK_ENGINE
        : "Configure or start the selected workspace engine, then rerun diagnostics.",
    ),
    details: { engineApiReadPerformed: wasAsked, engineInspectionStatus: status },
    durationMs,
  };
}

/**
 * The outcome is a constant warning, since no evidence gathered here could show what happens
 * during an agent's turn. Just the first two details vary with the evidence.
 */
export const pluginToolsCheck = ({ engine, plugins }: Evidence): Finding => ({
  ...outcome(
    "warning",
    "unavailable",
    "per_request_connect_context_not_observed",
    "opencode-engine",
    "The canonical Connect plugin configuration was checked, but diagnostics did not start an LLM turn and cannot prove its per-request context transform or complete tool registry execution.",
    "Review the canonical plugin match, effective permission, MCP registration, and cloud catalog checks together; use a controlled agent turn if execution proof is required.",
  ),
  details: {
    effectivePluginConfigurationObserved: engine.snapshot !== null,
    canonicalPluginSpecMatched: plugins.hasSteering,
    engineToolCatalogReadPerformed: false,
    llmTurnStarted: false,
    perRequestContextTransformObserved: false,
  },
});
