// Which tools an engine configuration denies, evaluated as the engine would, without running one.
import { fieldsOf, isRecord } from "@ombrelay/foundation/values/plain-object";
import { openCodeWildcardMatch } from "../../core/engine-client/wildcards.ts";
import type { EngineConfig } from "./member-config.ts";

const ACTIONS = ["allow", "ask", "deny"] as const;
type Action = (typeof ACTIONS)[number];
/** By tool: one action, or an action for each pattern. */
type Policy = Record<string, Action | Record<string, Action>>;

const isAction = (value: unknown): value is Action => ACTIONS.some((action) => action === value);

const isPolicy = (value: unknown): value is Policy =>
  isRecord(value) &&
  Object.values(value).every(
    (rule) => isAction(rule) || (isRecord(rule) && Object.values(rule).every(isAction)),
  );

/** The older format: each tool is switched on or off. */
const isToolMap = (value: unknown): value is Record<string, boolean> =>
  isRecord(value) && Object.values(value).every((isOn) => typeof isOn === "boolean");

/** The ids that the configuration denies to the agent, or to any agent when none is named. */
export function deniedToolIds(
  config: EngineConfig,
  agent: string | undefined,
  toolIds: readonly string[],
): string[] {
  const inAgent = (container: "agent" | "mode") =>
    agent === undefined ? {} : policyOf(fieldsOf(fieldsOf(config[container])[agent]));
  const policies = [policyOf(config), { ...inAgent("agent"), ...inAgent("mode") }];
  // Only a rule about a whole tool removes it; a rule with a pattern applies when the tool is
  // called.
  const rules = policies.flatMap(Object.entries<Policy[string]>).flatMap(([tool, rule]) => {
    const action = isAction(rule) ? rule : rule["*"];
    return action ? [{ tool, action }] : [];
  });
  return toolIds.filter(
    (id) => rules.findLast(({ tool }) => openCodeWildcardMatch(id, tool))?.action === "deny",
  );
}

/** The permissions win over the older format's switches. */
function policyOf({ tools, permission }: EngineConfig): Policy {
  const switches = Object.entries(isToolMap(tools) ? tools : {});
  return {
    ...Object.fromEntries(switches.map(([tool, isOn]) => [tool, isOn ? "allow" : "deny"])),
    ...(isAction(permission) ? { "*": permission } : isPolicy(permission) && permission),
  };
}

/** Whether the engine would refuse the configuration's rules about tools. */
export const hasInvalidToolPolicyConfig = ({ agent = {}, mode = {}, ...all }: EngineConfig) =>
  hasInvalidRules(all) ||
  [agent, mode].some((agents) => !isRecord(agents) || Object.values(agents).some(isInvalidAgent));

const isInvalidAgent = (agent: unknown) => !isRecord(agent) || hasInvalidRules(agent);

const hasInvalidRules = ({ permission = {}, tools = {} }: EngineConfig) =>
  !(isAction(permission) || isPolicy(permission)) || !isToolMap(tools);
