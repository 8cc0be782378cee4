// How the engine names the tools of MCP servers, and how such a name is read back. The server and
// the window's page go by the same rules.
import { EXECUTE_LOCKED_CAPABILITY_PERMISSION } from "./capabilities.ts";
import { RUN_OUTSIDE_SANDBOX_PERMISSION } from "./run-permissions.ts";

/** The organisation's own rail among the MCP servers. */
export const OMBRELAY_CLOUD_MCP_NAME = "brivane-cloud";

/** The app's own server for its window, a tool for developers. */
export const OMBRELAY_UI_MCP_NAME = "ombrelay-ui";

const NEVER_ASKED_ABOUT: readonly string[] = [OMBRELAY_CLOUD_MCP_NAME, OMBRELAY_UI_MCP_NAME];

/** Whether the member decides what the agent may do with this server's tools. */
export const isAskedAboutMcpServer = (server: string): boolean =>
  !NEVER_ASKED_ABOUT.includes(server);

/** The tools that the app's own plugins add to the engine. */
export const APP_TOOLS: readonly string[] = [
  "publish",
  "withdraw",
  "read_artifact",
  "execute_capability",
  "present",
  "unpack",
  "create_skill",
  "offer_report",
  "run_attached_file",
  "look_at_image",
  "pdf",
  "goal",
  "web_open",
  "web_navigate",
  "web_snapshot",
  "web_screenshot",
  "web_click",
  "web_fill",
  "web_act",
  "ombrelay_context",
  "ombrelay_docs_search",
  "ombrelay_query",
  "ombrelay_execute",
];

/** The engine's own tools that every agent may use unasked. */
export const FREE_ENGINE_TOOLS: readonly string[] = [
  "read",
  "edit",
  "glob",
  "grep",
  "list",
  "bash",
  "task",
  "todowrite",
  "webfetch",
  "websearch",
  "codesearch",
  "lsp",
  "skill",
  "write",
  "patch",
  "apply_patch",
  "multiedit",
  "todoread",
];

const BUILT_IN_PERMISSIONS = new Set([
  ...APP_TOOLS,
  ...FREE_ENGINE_TOOLS,
  EXECUTE_LOCKED_CAPABILITY_PERMISSION,
  RUN_OUTSIDE_SANDBOX_PERMISSION,
  "external_directory",
  "question",
  "doom_loop",
  "search_capabilities",
]);

/** Whether the name is the engine's or the app's own, however the MCP servers are called. */
export const isEngineBuiltInPermission = (permission: string): boolean =>
  BUILT_IN_PERMISSIONS.has(permission);

/** A tool's name as it appears in its key. Two different names can map to the same one. */
export const engineToolName = (tool: string): string => tool.replace(/[^A-Za-z0-9_-]/g, "_");

/** What the engine calls a server's tool, and the name of its permission. */
export const engineToolKey = (server: string, tool: string): string =>
  `${server}_${engineToolName(tool)}`;

export const canBeToolOf = (server: string, key: string) =>
  key.startsWith(`${server}_`) && key.length > server.length + 1;

/**
 * The server and the tool of a key. Null when no server or several could own it: "a_b_x" may belong
 * to a or to a_b.
 */
export function splitEngineToolKey(
  key: string,
  servers: readonly string[],
): { server: string; tool: string } | null {
  if (isEngineBuiltInPermission(key)) return null;
  const owners = servers.filter(
    (server) => isAskedAboutMcpServer(server) && canBeToolOf(server, key),
  );
  const [server] = owners;
  if (server === undefined || owners.length > 1) return null;
  return { server, tool: key.slice(server.length + 1) };
}

/** Whether the permission was for a tool of the server, which may be gone. */
export const wasToolOf = (server: string, permission: string): boolean =>
  splitEngineToolKey(permission, [server]) !== null;

/** Whether the tool comes from a server that the member or the organisation added. */
export const isAddedServerTool = (key: string, servers: readonly string[]): boolean =>
  splitEngineToolKey(key, servers) !== null;

/**
 * The keys among the member's settings that could mean another tool too. The settings are held by
 * server, and then by the tool's own name.
 */
export function ambiguousToolKeys(
  servers: readonly string[],
  settings: Readonly<Record<string, object>>,
): Set<string> {
  const asked = servers.filter(isAskedAboutMcpServer);
  const seen = new Set<string>();
  const ambiguous = new Set<string>();
  for (const server of asked) {
    for (const tool of Object.keys(settings[server] ?? {})) {
      const key = engineToolKey(server, tool);
      const isShared = asked.some((other) => other !== server && canBeToolOf(other, key));
      if (isShared || seen.has(key)) ambiguous.add(key);
      seen.add(key);
    }
  }
  return ambiguous;
}
