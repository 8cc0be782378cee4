// Which tools an engine configuration denies, evaluated as the engine would, without running one.
import { fieldsOf, isRecord } from "@ombrelay/foundation/values/plain-object";
import type { EngineConfig } from "./member-config.ts";

const ACTIONS = ["allow", "ask", "deny"] as const;
type Action = (typeof ACTIONS)[number];
/** By tool: one action, or an action for each pattern. */
type Policy = Map<string, Action | Map<string, Action>>;

const isAction = (value: unknown): value is Action => ACTIONS.some((action) => action === value);

const isActionMap = (value: unknown): value is Record<string, Action> =>
  isRecord(value) && Object.values(value).every(isAction);

const isPolicyMap = (value: unknown): value is Record<string, Action | Record<string, Action>> =>
  isRecord(value) && Object.values(value).every((rule) => isAction(rule) || isActionMap(rule));

/** The older format: each tool is switched on or off. */
const isToolMap = (value: unknown): value is Record<string, boolean> =>
  isRecord(value) && Object.values(value).every((isOn) => typeof isOn === "boolean");

/** The ids that the configurations deny to the agent, or to any agent when none is named. */
export function deniedToolIds(
  configs: readonly EngineConfig[],
  agent: string | undefined,
  toolIds: readonly string[],
): string[] {
  const inAgent = (container: "agent" | "mode") =>
    agent === undefined
      ? new Map()
      : merged(
          configs.map((config) => agentPolicyOf(fieldsOf(fieldsOf(config[container])[agent]))),
        );
  const forAll = merged([
    ...configs.map(({ tools }) => olderPolicyOf(tools)),
    ...configs.map(({ permission }) => policyOf(permission)),
  ]);
  const forAgent = merged([inAgent("agent"), inAgent("mode")]);

  // Only a rule about a whole tool removes it; a rule with a pattern applies when the tool is
  // called.
  const rules = [...forAll, ...forAgent].flatMap(([tool, rule]) => {
    const action = rule instanceof Map ? rule.get("*") : rule;
    return action ? [{ tool, action }] : [];
  });
  return toolIds.filter(
    (id) => rules.findLast(({ tool }) => openCodeWildcardMatch(id, tool))?.action === "deny",
  );
}

const agentPolicyOf = ({ tools, permission }: EngineConfig): Policy =>
  merged([olderPolicyOf(tools), policyOf(permission)]);

function policyOf(permission: unknown): Policy {
  if (isAction(permission)) return new Map([["*", permission]]);
  const rules = isPolicyMap(permission) ? Object.entries(permission) : [];
  return new Map(
    rules.map(([tool, rule]) => [tool, isAction(rule) ? rule : new Map(Object.entries(rule))]),
  );
}

const olderPolicyOf = (tools: unknown): Policy =>
  new Map(
    Object.entries(isToolMap(tools) ? tools : {}).map(([tool, isOn]) => [
      tool,
      isOn ? "allow" : "deny",
    ]),
  );

/** Later policies win; a tool keeps the place where it was first named. */
function merged(policies: readonly Policy[]): Policy {
  const result: Policy = new Map();
  for (const [tool, rule] of policies.flatMap((policy) => [...policy])) {
    const before = result.get(tool);
    const isJoined = before instanceof Map && rule instanceof Map;
    result.set(tool, isJoined ? new Map([...before, ...rule]) : rule);
  }
  return result;
}

/** Whether the text fits a rule's pattern, by the engine's own wildcards. */
export function openCodeWildcardMatch(
  text: string,
  pattern: string,
  platform: NodeJS.Platform = process.platform,
): boolean {
  const form = pattern
    .replaceAll("\\", "/")
    .replace(/[.+^${}()|[\]]/g, "\\$&")
    .replaceAll("*", ".*")
    .replaceAll("?", ".")
    .replace(/ \.\*$/, "( .*)?"); // "ls *" also matches "ls"
  const flags = platform === "win32" ? "si" : "s";
  return new RegExp(`^${form}$`, flags).test(text.replaceAll("\\", "/"));
}

/** Whether the engine would refuse the configuration's rules about tools. */
export const hasInvalidToolPolicyConfig = (config: EngineConfig): boolean =>
  hasInvalidRules(config) ||
  hasInvalidAgentToolPolicy(config.agent) ||
  hasInvalidAgentToolPolicy(config.mode);

export const hasInvalidAgentToolPolicy = (agents: unknown): boolean =>
  agents !== undefined &&
  !(
    isRecord(agents) &&
    Object.values(agents).every((agent) => isRecord(agent) && !hasInvalidRules(agent))
  );

const hasInvalidRules = ({ permission, tools }: EngineConfig) =>
  (permission !== undefined && !isAction(permission) && !isPolicyMap(permission)) ||
  (tools !== undefined && !isToolMap(tools));
