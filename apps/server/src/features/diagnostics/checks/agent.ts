// The checks of the app's agent: that it is the one in use, with its prompt, its tools and its plugin.
import { APP_AGENT, type EngineSnapshot } from "../engine-snapshot.ts";
import type { Evidence } from "../evidence.ts";
import { CHECK_ENGINE, type Finding, type Outcome, outcome } from "./finding.ts";

/**
 * Judges the agent that the engine resolved if there is a snapshot, and otherwise reports what was
 * configured. The details are filled in both cases. Those read from the snapshot are null without
 * one, so null means "not observed" and must stay distinct from false.
 */
export function agentResolutionCheck({
  engine: { snapshot },
  runtime,
  inventory,
}: Evidence): Finding {
  // Without a snapshot the check can't do better than a warning. The evidence counts as "expected"
  // if the runtime configuration could be read, and as "unavailable" if not.
  const intentOnly = outcome(
    "warning",
    runtime.status === "available" ? "expected" : "unavailable",
    "runtime_agent_intent_only",
    "opencode-engine",
    "Only the configured Ombrelay agent intent was available; effective resolution was not observed.",
    CHECK_ENGINE,
  );
  return {
    ...(snapshot ? resolutionOutcome(snapshot) : intentOnly),
    details: {
      configuredAgentPresent: APP_AGENT in runtime.expected.agent,
      effectiveAgentPresent: snapshot && snapshot.appAgent !== undefined,
      effectiveDefaultAgentIsOmbrelay: snapshot && snapshot.defaultAgent === APP_AGENT,
      effectiveAgentUsableAsDefault: snapshot?.isAppAgentUsable ?? null,
      effectiveAgentHidden: snapshot?.appAgent?.hidden ?? null,
      effectiveAgentMode: snapshot?.appAgent?.mode ?? null,
      projectLayersAvailable: inventory.readsLayers,
      // The engine is never given a project's own configuration or agent files.
      projectDefaultAgentOverride: false,
      projectAgentConfigOverride: false,
      projectAgentFileOverride: false,
      runtimeInspectionStatus: runtime.status,
    },
  };
}

/**
 * The first condition that fails decides the outcome, so the order matters: an engine with no app
 * agent and another default is reported as missing the agent, not as a default mismatch. The later
 * conditions read `appAgent` and rely on the first having returned when it is absent.
 */
function resolutionOutcome({ appAgent, defaultAgent }: EngineSnapshot): Outcome {
  const failed = (code: string, message: string) =>
    outcome(
      "failed",
      "observed",
      code,
      "opencode-engine",
      message,
      "Restore the Ombrelay agent and default-agent injection, then restart the selected workspace engine.",
    );
  if (!appAgent) {
    return failed(
      "effective_ombrelay_agent_missing",
      "The effective engine configuration does not contain the Ombrelay agent.",
    );
  }
  // An agent that exists isn't enough. If the default names another one, the check fails even
  // though the app's agent is visible and usable.
  if (defaultAgent !== APP_AGENT) {
    return failed(
      "effective_default_agent_mismatch",
      "The effective engine default does not select the Ombrelay agent.",
    );
  }
  // Comes before the mode, so an agent that is both hidden and a subagent is reported as hidden.
  if (appAgent.hidden) {
    return failed(
      "effective_ombrelay_agent_hidden",
      "The effective Ombrelay agent is hidden and cannot be used as the default agent.",
    );
  }
  // Only "subagent" is refused here; any other mode goes on to pass.
  if (appAgent.mode === "subagent") {
    return failed(
      "effective_ombrelay_agent_not_primary",
      "The effective Ombrelay agent is subagent-only and cannot be used as the default agent.",
    );
  }
  return outcome(
    "passed",
    "observed",
    "effective_ombrelay_agent_selected",
    "opencode-engine",
    "The effective engine default selects the resolved Ombrelay agent.",
  );
}

/**
 * A tuple, so that `compared` can take the code and the message apart in one step.
 */
type Wording = [code: string, message: string];
/** The words of a comparison, made with what the engine reported or else with what it should have got. */
type Comparison = Record<"effective" | "configured", Record<"passed" | "failed", Wording>> & {
  repair: string;
};

/**
 * The four codes differ, so the code alone tells whether the engine's own prompt or just the
 * configured one was compared.
 */
const PROMPT: Comparison = {
  effective: {
    passed: [
      "effective_prompt_matches_canonical",
      "The effective Ombrelay base prompt exactly matches the canonical configured injection.",
    ],
    failed: [
      "effective_prompt_digest_mismatch",
      "The effective Ombrelay base prompt does not match the canonical configured injection.",
    ],
  },
  configured: {
    passed: [
      "configured_prompt_matches_canonical",
      "The configured Ombrelay base prompt intent matches its canonical generated injection.",
    ],
    failed: [
      "configured_prompt_digest_mismatch",
      "The configured Ombrelay base prompt's digest does not match the canonical generated injection.",
    ],
  },
  repair: "Restore the canonical Ombrelay runtime agent definition.",
};

/**
 * Both failures share the code `connect_steering_plugin_missing`. What tells them apart is the
 * message, the evidence kind and the owner that `compared` adds.
 */
const PLUGIN: Comparison = {
  effective: {
    passed: [
      "connect_steering_plugin_effective",
      "The Connect steering plugin is present in the effective engine configuration.",
    ],
    failed: [
      "connect_steering_plugin_missing",
      "The Connect steering plugin is missing from the effective engine configuration.",
    ],
  },
  configured: {
    passed: [
      "connect_steering_plugin_configured",
      "The Connect steering plugin is present in the configured runtime injection intent.",
    ],
    failed: [
      "connect_steering_plugin_missing",
      "The Connect steering plugin is missing from the configured runtime injection intent.",
    ],
  },
  repair: "Restore the canonical Ombrelay runtime plugin bundle.",
};

/**
 * Stands in for the verdict of both the prompt and the plugin check. Their details are still
 * reported next to it.
 */
const ON_HARNESS = outcome(
  "skipped",
  "expected",
  "not_used_by_harness",
  "opencode-engine",
  "The organization's engine brings its own instructions and loads no plugins.",
);

/**
 * Picks the wording by two questions: was there a snapshot, and did the value match? For example,
 * PROMPT with no snapshot and no match gives `configured_prompt_digest_mismatch`, failed, with
 * "expected" evidence, the server as owner and the repair text. With a snapshot the same mismatch
 * gives `effective_prompt_digest_mismatch`, "observed", and the engine as owner.
 */
function compared(words: Comparison, engine: Evidence["engine"], matches: boolean): Outcome {
  const { snapshot, isHarness } = engine;
  // Must come before the comparison is used, or a mismatch on a harness would be reported as a
  // failure although neither the prompt nor the plugin applies there.
  if (isHarness) return ON_HARNESS;
  const status = matches ? "passed" : "failed";
  const [code, message] = words[snapshot ? "effective" : "configured"][status];
  // Undefined makes `outcome` fall back to its default action, so a pass says that nothing needs
  // doing.
  const action = matches ? undefined : words.repair;
  return snapshot
    ? outcome(status, "observed", code, "opencode-engine", message, action)
    : outcome(status, "expected", code, "ombrelay-server", message, action);
}

/**
 * The verdict and `canonicalPromptDigestMatch` come from the same flag. On a harness the verdict
 * is skipped, but the detail still carries the flag. The prompt's text must stay out of the
 * details, as `rawPromptIncluded` is a fixed false.
 */
export const promptCheck = ({ engine, prompt }: Evidence): Finding => ({
  ...compared(PROMPT, engine, prompt.isCanonical),
  details: {
    promptLength: prompt.digest.length,
    canonicalPromptDigestMatch: prompt.isCanonical,
    rawPromptIncluded: false,
  },
});

/**
 * Finding the plugin in the configuration doesn't show that it ran, which is why
 * `pluginExecutionNotClaimed` is fixed at true, whatever the verdict.
 */
export const pluginCheck = ({ engine, plugins }: Evidence): Finding => ({
  ...compared(PLUGIN, engine, plugins.hasSteering),
  details: {
    configuredPluginLabels: plugins.labels,
    canonicalPluginSpecMatched: plugins.hasSteering,
    effectivePluginConfigurationObserved: engine.snapshot !== null,
    pluginExecutionNotClaimed: true,
  },
});

const ALLOW_TOOLS =
  "Allow the denied brivane-cloud capability tool IDs in top-level or Ombrelay agent permission policy, then rerun diagnostics.";

/**
 * The last three keys are values of `policy.status` and are looked up by it, so renaming one
 * breaks `toolPermissionsCheck`. `deniedInFiles` is chosen by the policy's provenance instead.
 * Even `available` says no more than that the policy doesn't deny the tools, not that the engine
 * has them.
 */
const POLICY_OUTCOMES = {
  deniedInFiles: outcome(
    "failed",
    "derived",
    "required_connect_tools_denied_by_static_policy",
    "member",
    "A passively inspected static OpenCode policy denies one or more required Brivane Plenvo Console capability tools.",
    ALLOW_TOOLS,
  ),
  denied: outcome(
    "failed",
    "observed",
    "required_connect_tools_denied_by_effective_policy",
    "member",
    "The effective OpenCode agent policy hides one or more required Brivane Plenvo Console capability tools.",
    ALLOW_TOOLS,
  ),
  unavailable: outcome(
    "warning",
    "unavailable",
    "effective_connect_tool_policy_unavailable",
    "opencode-engine",
    "Required Brivane Plenvo Console tool visibility could not be verified from the effective selected-engine agent.",
    CHECK_ENGINE,
  ),
  available: outcome(
    "passed",
    "observed",
    "required_connect_tool_ids_not_denied_by_effective_policy",
    "ombrelay-server",
    "The effective OpenCode agent policy does not deny either required Brivane Plenvo Console candidate tool ID; the live engine tool registry was not read.",
    "No policy change is required; confirm catalog and registration evidence because this policy check alone does not prove live tool presence.",
  ),
};

/**
 * Provenance is looked at before status: a policy taken from the static files is reported as a
 * denial without its status being read. The details use `effectiveStatus`, a separate field, so a
 * denial from files can stand next to an effective policy that was not observed. The two flags
 * derived from it are opposites of each other.
 */
export const toolPermissionsCheck = ({ policy, inventory }: Evidence): Finding => ({
  ...POLICY_OUTCOMES[
    policy.provenance === "passive-static-subset" ? "deniedInFiles" : policy.status
  ],
  details: {
    ...policy.permissions,
    staticPolicyScope: inventory.toolPolicy.scope,
    staticPolicyLayerStatus: inventory.toolPolicy.status,
    effectivePolicyStatus: policy.effectiveStatus,
    effectivePolicySnapshotApplied: policy.effectiveStatus !== "unavailable",
    policyUnavailableReasons: policy.unavailableReasons,
    effectiveEnginePolicyNotObserved: policy.effectiveStatus === "unavailable",
  },
});
