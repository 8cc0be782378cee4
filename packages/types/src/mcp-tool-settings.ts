// What the member lets the agent do with each tool of their own connectors.

export const MCP_TOOL_SETTINGS = ["always_allow", "ask_first", "blocked"] as const;
export type McpToolSetting = (typeof MCP_TOOL_SETTINGS)[number];

export type McpToolList = {
  /** False when the server gave no list; only the tools with a setting are shown then. */
  listed: boolean;
  tools: { name: string; title: string | null; setting: McpToolSetting }[];
};

/** The tool that a permission question is about; nulls when it isn't exactly one connector's. */
export type ResolvedMcpTool =
  { server: string; tool: string; setting: McpToolSetting } | { server: null; tool: null };
