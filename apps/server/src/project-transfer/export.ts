// A project's settings and the member's commands as one document, which an import takes back.
import { ApiError } from "../http/errors.ts";
import { listCommands } from "../skills/commands.ts";
import type { ServerConfig } from "../start/server-config.ts";
import { readOmbrelayFolderConfig } from "../workspaces/settings.ts";
import type { WorkspaceInfo } from "../workspaces/workspace-info.ts";
import { sanitizeOmbrelayTemplateConfig } from "./template-chats.ts";

const SENSITIVE_MODES = ["auto", "include", "exclude"] as const;

/** How a client wants secrets treated. The document has none, so every mode gives the same one. */
export function parseWorkspaceExportSensitiveMode(text: string | null) {
  const asked = text?.trim() || "auto";
  const mode = SENSITIVE_MODES.find((known) => known === asked);
  if (mode) return mode;
  const message = `Invalid workspace export sensitive mode: ${asked}`;
  throw new ApiError(400, "invalid_workspace_export_sensitive_mode", message);
}

export async function exportWorkspace(config: ServerConfig, workspace: WorkspaceInfo) {
  const record = await readOmbrelayFolderConfig(config, workspace);
  const commands = await listCommands(config);
  return {
    workspaceId: workspace.id,
    exportedAt: Date.now(),
    // A project has no engine configuration and no skills of its own.
    opencode: {},
    ombrelay: sanitizeOmbrelayTemplateConfig(record),
    skills: [],
    commands: commands.map(({ name, description, template }) => ({ name, description, template })),
  };
}
