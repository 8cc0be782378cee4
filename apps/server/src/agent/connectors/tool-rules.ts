// What the agent may do with the tools of MCP servers, as the engine's permission rules say it.

import {
  ambiguousToolKeys,
  engineToolKey,
  isAskedAboutMcpServer,
  isEngineBuiltInPermission,
} from "@ombrelay/types/mcp-tool-names";
import type { McpToolSettings } from "../../core/state/app-rows.ts";

export type ToolRule = "ask" | "allow" | "deny";

/**
 * Every tool asks until the member decides, since servers don't say which of their tools are
 * read-only. The engine uses the last matching rule, so the rules for whole servers come first:
 * `a_*` also matches the tools of a server `a_b`.
 */
export function mcpToolRules(
  servers: readonly string[],
  settings: McpToolSettings,
): Record<string, ToolRule> {
  const asked = servers.filter(isAskedAboutMcpServer);
  const ambiguous = ambiguousToolKeys(asked, settings);
  const rules: Record<string, ToolRule> = {};
  for (const server of asked) rules[`${server}_*`] = "ask";
  for (const server of asked) {
    for (const [tool, setting] of Object.entries(settings[server] ?? {})) {
      const key = engineToolKey(server, tool);
      // Otherwise "always allow" for the tool "directory" of a server "external" would open every
      // folder. On Windows the engine's rules ignore letter case.
      if (isEngineBuiltInPermission(key.toLowerCase())) continue;
      // A choice made for one tool must not reach another one of the same key.
      if (ambiguous.has(key)) rules[key] = "ask";
      else rules[key] = setting === "always_allow" ? "allow" : "deny";
    }
  }
  return rules;
}
