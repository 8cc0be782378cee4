// Why an MCP server's tools don't reach the agent: the rules in configuration files that deny them, in
// any of the forms such files have used.
import { posix } from "node:path";
import { fieldsOf, isRecord } from "@ombrelay/foundation/values/plain-object";
import { OMBRELAY_CLOUD_MCP_NAME } from "../../core/state/rail-origin.ts";
import { sanitizeDiagnosticText } from "./diagnostic-text.ts";
import { type EngineConfig, readMemberConfig } from "./member-config.ts";

export type McpToolDeny = {
  source: "config.project" | "config.global";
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

export type DenyQuestion = {
  projectConfig?: EngineConfig;
  globalConfig: EngineConfig;
  /** The MCP server's name. */
  name: string;
  toolIds?: readonly string[];
};

export function diagnoseMcpToolDeniesFromConfigs({
  projectConfig = {},
  globalConfig,
  name,
  toolIds = name === OMBRELAY_CLOUD_MCP_NAME ? REQUIRED_CLOUD_AGENT_TOOL_IDS : [],
}: DenyQuestion): McpToolDeny[] {
  // Without known tools, the server's name stands for them.
  const tools = { server: name, ids: toolIds.length > 0 ? toolIds : [name] };
  const allowed = matchesOf(projectConfig, "allow", tools);
  const isAllowed = (id: string) =>
    allowed.some(({ matched, pattern }) => matched === id || fits(id, pattern));
  const denies = [
    ...matchesOf(projectConfig, "deny", tools).map((deny) => ({
      source: "config.project" as const,
      ...deny,
    })),
    ...matchesOf(globalConfig, "deny", tools)
      .filter(({ matched }) => !isAllowed(matched))
      .map((deny) => ({ source: "config.global" as const, ...deny })),
  ];
  const byText = new Map(denies.map((deny) => [JSON.stringify(deny), deny]));
  return [...byText.values()].map(({ pattern, matched, ...deny }) => ({
    ...deny,
    pattern: sanitizeDiagnosticText(pattern),
    matched: sanitizeDiagnosticText(matched),
  }));
}

/** Runs the diagnosis on the member's current configuration. */
export async function diagnoseMcpToolDenies(
  name: string,
  toolIds: readonly string[],
): Promise<McpToolDeny[]> {
  return diagnoseMcpToolDeniesFromConfigs({
    globalConfig: await readMemberConfig(),
    name,
    toolIds,
  });
}

type Mode = "allow" | "deny";
type Tools = { server: string; ids: readonly string[] };
type Rule = { style: McpToolDeny["style"]; pattern: string; coversAll?: boolean };

const matchesOf = (config: EngineConfig, mode: Mode, { server, ids }: Tools) =>
  rulesOf(config, mode).flatMap(({ style, pattern, coversAll }) =>
    ids
      .filter((id) => coversAll || isAbout(pattern, id, server))
      .map((matched) => ({ style, pattern, matched })),
  );

/** A tool is named by its id, by its server, or by both. */
function isAbout(pattern: string, id: string, server: string): boolean {
  const tool = id.startsWith(`${server}_`) ? id.slice(server.length + 1) : undefined;
  return [
    id,
    `tool.${id}`,
    `tool:${id}`,
    `mcp.${server}`,
    `mcp.${server}.*`,
    `mcp:${server}`,
    `mcp:${server}:*`,
    "mcp.*",
    "mcp:*",
    ...(tool === undefined ? [] : [`mcp.${server}.${tool}`, `mcp:${server}:${tool}`]),
  ].some((name) => fits(name, pattern));
}

/** Tool names are short, and the matcher throws at a pattern of great length. */
const fits = (name: string, pattern: string) =>
  name === pattern || (pattern.length <= 1000 && posix.matchesGlob(name, pattern));

function rulesOf(config: EngineConfig, mode: Mode): Rule[] {
  const { deny, ...tools } = fieldsOf(config.tools);
  const listed = mode === "deny" && Array.isArray(deny) ? deny : [];
  return [
    ...listed
      .filter((pattern) => typeof pattern === "string")
      .map((pattern) => ({ style: "tools.deny" as const, pattern })),
    ...keysThat(mode, tools).map((pattern) => ({ style: "tools" as const, pattern })),
    ...permissionRules("permission", config.permission, mode),
    ...permissionRules("permissions", config.permissions, mode),
  ];
}

function permissionRules(style: Rule["style"], block: unknown, mode: Mode): Rule[] {
  const whole: Rule[] = says(mode, block) ? [{ style, pattern: "*", coversAll: true }] : [];
  const listed = (Array.isArray(block) ? block : []).map(fieldsOf).flatMap((rule) => {
    const pattern = firstText(rule.pattern, rule.permission);
    return pattern && firstText(rule.action, rule.effect) === mode ? [{ style, pattern }] : [];
  });
  const keyed = Object.entries(fieldsOf(block)).flatMap(([pattern, value]): Rule[] => {
    const coversAll = pattern === "tool" || pattern === "tools";
    if (says(mode, value)) return [{ style, pattern, coversAll }];
    return coversAll ? keysThat(mode, fieldsOf(value)).map((key) => ({ style, pattern: key })) : [];
  });
  return [...whole, ...listed, ...keyed];
}

const firstText = (...values: unknown[]) => values.find((value) => typeof value === "string");

const keysThat = (mode: Mode, values: Record<string, unknown>) =>
  Object.keys(values).filter((key) => says(mode, values[key]));

/** Whether a rule's value allows, or denies. */
function says(mode: Mode, value: unknown): boolean {
  const isOn = mode === "allow";
  if (value === isOn || value === mode) return true;
  if (!isRecord(value)) return false;
  const { enabled, action, effect, permission } = value;
  return enabled === isOn || [action, effect, permission].includes(mode);
}
