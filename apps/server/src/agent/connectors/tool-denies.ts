// Why an MCP server's tools don't reach the agent: the rules in the member's own engine configuration
// that deny them, in any of the forms such files have used.
import { posix } from "node:path";
import { fieldsOf } from "@ombrelay/foundation/values/plain-object";
import { textOf, textsIn } from "@ombrelay/foundation/values/texts";
import { OMBRELAY_CLOUD_MCP_NAME } from "../../core/state/rail-origin.ts";
import { sanitizeDiagnosticText } from "./diagnostic-text.ts";
import { type EngineConfig, readMemberConfig } from "./member-config.ts";

export type McpToolDeny = {
  source: "config.global";
  style: "tools.deny" | "tools" | "permission" | "permissions";
  /** The rule's pattern as it is written, and the tool id that it is about. */
  pattern: string;
  matched: string;
};

/** The agent's two tools for the rail: the rail's own search, and the app's tool that runs a capability. */
export const REQUIRED_CLOUD_AGENT_TOOL_IDS = [
  `${OMBRELAY_CLOUD_MCP_NAME}_search_capabilities`,
  "execute_capability",
];

/** Runs the diagnosis on the member's current configuration. */
export const diagnoseMcpToolDenies = async (name: string, toolIds: readonly string[]) =>
  toolDeniesIn(await readMemberConfig(), name, toolIds);

/** `name` is the MCP server's. Without known tools, it stands for them. */
export function toolDeniesIn(
  config: EngineConfig,
  name: string,
  toolIds: readonly string[] = name === OMBRELAY_CLOUD_MCP_NAME
    ? REQUIRED_CLOUD_AGENT_TOOL_IDS
    : [name],
): McpToolDeny[] {
  const denies = rulesOf(config).flatMap(({ style, pattern, coversAll }) =>
    toolIds
      .filter((id) => coversAll || isAbout(pattern, id, name))
      .map((id) => ({
        source: "config.global" as const,
        style,
        pattern: sanitizeDiagnosticText(pattern),
        matched: sanitizeDiagnosticText(id),
      })),
  );
  return [...new Map(denies.map((deny) => [JSON.stringify(deny), deny])).values()];
}

/** A tool is named by its id, by its server, or by both. */
function isAbout(pattern: string, id: string, server: string): boolean {
  const tool = id.startsWith(`${server}_`) ? id.slice(server.length + 1) : "*";
  return [
    id,
    ...[`tool.${id}`, `tool:${id}`],
    ...["mcp.*", `mcp.${server}`, `mcp.${server}.*`, `mcp.${server}.${tool}`],
    ...["mcp:*", `mcp:${server}`, `mcp:${server}:*`, `mcp:${server}:${tool}`],
  ].some((name) => name === pattern || posix.matchesGlob(name, pattern));
}

type Rule = { style: McpToolDeny["style"]; pattern: string; coversAll?: boolean };

function rulesOf({ tools, permission, permissions }: EngineConfig): Rule[] {
  const { deny, ...switches } = fieldsOf(tools);
  return [
    ...textsIn(deny).map((pattern) => ({ style: "tools.deny" as const, pattern })),
    ...deniedKeys(switches).map((pattern) => ({ style: "tools" as const, pattern })),
    ...permissionRules("permission", permission),
    ...permissionRules("permissions", permissions),
  ];
}

function permissionRules(style: Rule["style"], block: unknown): Rule[] {
  if (denies(block)) return [{ style, pattern: "*", coversAll: true }];
  if (Array.isArray(block)) {
    return block.map(fieldsOf).flatMap(({ action, effect, pattern, permission }) => {
      const about = textOf(pattern) ?? textOf(permission);
      return about && (textOf(action) ?? effect) === "deny" ? [{ style, pattern: about }] : [];
    });
  }
  return Object.entries(fieldsOf(block)).flatMap(([pattern, value]): Rule[] => {
    const coversAll = pattern === "tool" || pattern === "tools";
    if (denies(value)) return [{ style, pattern, coversAll }];
    return coversAll ? deniedKeys(fieldsOf(value)).map((key) => ({ style, pattern: key })) : [];
  });
}

const deniedKeys = (values: Record<string, unknown>) =>
  Object.keys(values).filter((key) => denies(values[key]));

function denies(value: unknown): boolean {
  const { enabled, action, effect, permission } = fieldsOf(value);
  return [value, enabled].includes(false) || [value, action, effect, permission].includes("deny");
}
