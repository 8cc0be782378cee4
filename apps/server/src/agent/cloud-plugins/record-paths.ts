// Where the things that the install record names lie on this computer.
import { resolve } from "node:path";
import {
  FILE_PREFIX,
  OPENCODE_MCP_IMPORT_PATH_PREFIX,
  pluginFileSegments,
} from "@ombrelay/foundation/database/install-record-paths";
import { isOrLiesIn } from "@ombrelay/foundation/files/paths";
import { serverRoots } from "@ombrelay/foundation/layout/folder-layout";
import { ApiError } from "../../core/http/errors.ts";
import { isMcpName } from "../connectors/entry-rules.ts";

export const agentPluginsDir = (): string => serverRoots().agent.plugins;

function fileAt(recordPath: string, pluginsDir: string): string | null {
  const inside = pluginFileSegments(recordPath);
  if (!inside) return null;
  const file = resolve(pluginsDir, inside.join("/"));
  // On Windows, a backslash or a drive letter within a segment can still lead elsewhere.
  return isOrLiesIn(pluginsDir, file) ? file : null;
}

export function resolveGlobalPluginInstallPath(recordPath: string): string {
  const file = fileAt(recordPath, agentPluginsDir());
  if (file) return file;
  throw new ApiError(400, "invalid_cloud_plugin_path", `Invalid cloud plugin path: ${recordPath}`);
}

/** The absolute path of an installed SKILL.md; null for every other record path. */
export function installedSkillFile(recordPath: string, pluginsDir: string): string | null {
  const isSkill =
    recordPath.startsWith(`${FILE_PREFIX}skills/`) && recordPath.endsWith("/SKILL.md");
  return isSkill ? fileAt(recordPath, pluginsDir) : null;
}

export function cloudPluginMcpNameFromPath(recordPath: string): string | undefined {
  if (!recordPath.startsWith(OPENCODE_MCP_IMPORT_PATH_PREFIX)) return undefined;
  const name = recordPath.slice(OPENCODE_MCP_IMPORT_PATH_PREFIX.length).trim();
  return isMcpName(name) ? name : undefined;
}
