// The engine's own account of its configuration and agents, and what that says about the rail's tools.
import { readBodyWithin } from "@ombrelay/foundation/async/bounded-read";
import * as z from "zod";
import { REQUIRED_CLOUD_AGENT_TOOL_IDS } from "../../agent/connectors/tool-denies.ts";
import type { PermissionRule } from "../../core/engine-client/client.ts";
import { ruleAction } from "../../core/engine-client/permission-rules.ts";
import { wildcardMatches } from "../../core/engine-client/wildcards.ts";
import type { loopbackFetch } from "../../core/http/outbound.ts";

export const APP_AGENT = "ombrelay";

/** Far more than any real configuration or list of agents. */
const MAX_ANSWER_BYTES = 8 * 1024 * 1024;

/** A fetch that follows no redirect and throws for an oversized response. */
export const createAgentDiagnosticsEngineFetch =
  (fetch: typeof loopbackFetch): typeof loopbackFetch =>
  async (address, options = {}) => {
    const response = await fetch(address, { ...options, redirect: "error" });
    const limits = { maxBytes: MAX_ANSWER_BYTES, signal: options.signal ?? undefined };
    const body = (await readBodyWithin(response, limits)).toString();
    return new Response(body || null, { status: response.status });
  };

const answersSchema = z.object({
  config: z.object({
    default_agent: z.string().nullish(),
    // A plugin with options is a pair of its spec and those.
    plugin: z.array(z.union([z.string(), z.tuple([z.string()], z.unknown())])).nullish(),
    mcp: z.record(z.string(), z.unknown()).nullish(),
  }),
  agents: z.array(
    z.object({
      name: z.string(),
      mode: z.enum(["primary", "subagent", "all"]),
      hidden: z.boolean().nullish().transform(Boolean),
      prompt: z.string().nullish(),
      permission: z.array(
        z.object({
          permission: z.string(),
          pattern: z.string(),
          action: z.enum(["allow", "ask", "deny"]),
        }),
      ),
    }),
  ),
});

export type EngineSnapshot = NonNullable<ReturnType<typeof validateEffectiveEngineSnapshot>>;

/** Null for responses that can't be read with certainty. */
export function validateEffectiveEngineSnapshot(answers: unknown) {
  const { data } = answersSchema.safeParse(answers);
  if (!data) return null;
  const { config, agents } = data;
  const appAgent = agents.find(({ name }) => name === APP_AGENT);
  const isDefault = config.default_agent === APP_AGENT;
  return {
    defaultAgent: config.default_agent ?? null,
    agents,
    appAgent,
    isAppAgentUsable: isDefault && !!appAgent && !appAgent.hidden && appAgent.mode !== "subagent",
    pluginSpecs: (config.plugin ?? []).map((spec) => (typeof spec === "string" ? spec : spec[0])),
    mcps: Object.entries(config.mcp ?? {}).map(([name, entry]) => ({ name, config: entry })),
  };
}

type Decision = PermissionRule["action"];

type EffectiveToolPolicy = {
  status: "available" | "denied" | "unavailable";
  /** Why it is unavailable. */
  reasons: string[];
  decisions: Map<string, Decision>;
  deniedToolIds: string[];
};

export function assessEffectiveToolPolicy(snapshot: EngineSnapshot | null): EffectiveToolPolicy {
  const unavailable = (reason: string): EffectiveToolPolicy => ({
    status: "unavailable",
    reasons: [reason],
    decisions: new Map(),
    deniedToolIds: [],
  });
  if (!snapshot) return unavailable("effective_engine_snapshot_unavailable");
  if (!snapshot.appAgent) return unavailable("effective_ombrelay_agent_missing");
  if (!snapshot.isAppAgentUsable)
    return unavailable("effective_ombrelay_agent_unusable_as_default");

  const rules = snapshot.appAgent.permission;
  const decisions = new Map(
    REQUIRED_CLOUD_AGENT_TOOL_IDS.map((tool) => [tool, effectiveToolDecision(rules, tool)]),
  );
  const deniedToolIds = REQUIRED_CLOUD_AGENT_TOOL_IDS.filter(
    (tool) => decisions.get(tool) === "deny",
  );
  const status = deniedToolIds.length > 0 ? "denied" : "available";
  return { status, reasons: [], decisions, deniedToolIds };
}

/** The engine hides a tool only when its last rule denies every use of it. */
function effectiveToolDecision(rules: PermissionRule[], tool: string): Decision {
  const last = rules.findLast(({ permission }) => wildcardMatches(tool, permission));
  if (last?.pattern === "*") return last.action;
  return ruleAction(rules, tool, "*") === "allow" ? "allow" : "ask";
}
