// Exports a project's settings and the member's commands as one document that can be imported
// again.

import { listCommands } from "../../agent/skills/commands.ts";
import type { ServerConfig } from "../../core/config/server-config.ts";
import type { WorkspaceInfo } from "../../core/config/workspace-info.ts";
import { ApiError } from "../../core/http/errors.ts";
import { readOmbrelayFolderConfig } from "../../core/workspaces/settings.ts";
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
  const commands = await listCommands();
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
