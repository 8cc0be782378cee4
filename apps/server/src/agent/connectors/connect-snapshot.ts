// The state of Connect as reported to clients: its switch, and whether the rail works for a
// workspace.

import { withoutTrailingSlashes } from "@ombrelay/foundation/values/addresses";
import type { ServerConfig } from "../../core/config/server-config.ts";
import type { WorkspaceInfo } from "../../core/config/workspace-info.ts";
import { resolveOpencodeDirectory } from "../../core/engine-client/engine-folder.ts";
import { runtimeMcpMap } from "../../core/state/engine-record.ts";
import { inspectRuntimeOpencodeConfigState } from "../../core/state/engine-record-inspection.ts";
import { OMBRELAY_CLOUD_MCP_NAME } from "../../core/state/rail-origin.ts";
import {
  type ConnectState,
  type ConnectStateInspection,
  inspectConnectState,
  readConnectState,
} from "./connect-state.ts";

export type ConnectWorkspaceResolution = {
  resolution: "resolved" | "unknown" | "ambiguous";
  id: string | null;
  /** The folder that the workspace's engine works in, or the one asked for. */
  directory: string | null;
  /** Why there is no health report. */
  reason?: string;
};

/** The part of the rail's health report that is read here; the rest is passed on unchanged. */
type Health = { usable: boolean };

export type ConnectSnapshot<Report extends Health = Health> = {
  connectEnabled: boolean;
  connectCatalogEnabled: boolean;
  /** Whether the rail is usable or, when its health wasn't checked, whether it has an entry. */
  cloudMcpPresent: boolean;
  cloudHealth: Report | null;
  workspace: ConnectWorkspaceResolution;
};

type WorkspaceChoice = { workspaceId?: string; directory?: string };

/** The workspace that the request refers to, or why it can't be determined. */
export function resolveConnectWorkspace(
  { workspaces }: Pick<ServerConfig, "workspaces">,
  { workspaceId, directory }: WorkspaceChoice = {},
): { workspace: WorkspaceInfo; directory: string | null } | ConnectWorkspaceResolution {
  const resolved = (workspace: WorkspaceInfo) => ({
    workspace,
    directory: resolveOpencodeDirectory(workspace) ?? null,
  });
  const folder = plain(directory);
  const unresolved = (reason: string, resolution: "unknown" | "ambiguous" = "unknown") => ({
    resolution,
    id: null,
    directory: folder,
    reason,
  });

  const id = workspaceId?.trim();
  if (id) {
    const named = workspaces.find((workspace) => workspace.id === id);
    return named ? resolved(named) : unresolved(`Workspace ${id} was not found`);
  }
  const fitting = folder
    ? workspaces.filter((workspace) => plain(resolveOpencodeDirectory(workspace)) === folder)
    : workspaces;
  const [only] = fitting;
  if (only && fitting.length === 1) return resolved(only);
  if (!folder) {
    return unresolved(
      "Workspace id or exact directory is required when multiple workspaces are configured",
    );
  }
  return only
    ? unresolved("Multiple workspaces have this exact OpenCode directory", "ambiguous")
    : unresolved("No workspace has this exact OpenCode directory");
}

const plain = (folder = ""): string | null => withoutTrailingSlashes(folder.trim()) || null;

type SnapshotOptions<Report extends Health> = WorkspaceChoice & {
  /** Asks the engine and the rail. Without it there is no report. */
  readHealth?: (workspace: WorkspaceInfo, directory: string | null) => Promise<Report>;
};

export async function getConnectSnapshot<Report extends Health>(
  config: ServerConfig,
  options: SnapshotOptions<Report> = {},
): Promise<ConnectSnapshot<Report>> {
  const state = await readConnectState(config);
  const { cloudHealth, workspace } = await resolveCloudHealth(config, options);
  return snapshotOf(state, cloudHealth?.usable === true, cloudHealth, workspace);
}

export async function resolveCloudHealth<Report extends Health>(
  config: ServerConfig,
  { readHealth, ...choice }: SnapshotOptions<Report>,
): Promise<{ cloudHealth: Report | null; workspace: ConnectWorkspaceResolution }> {
  const found = resolveConnectWorkspace(config, choice);
  if (!("workspace" in found)) return { cloudHealth: null, workspace: found };
  const { workspace, directory } = found;
  const resolved = { resolution: "resolved" as const, id: workspace.id, directory };
  if (readHealth) {
    return { cloudHealth: await readHealth(workspace, directory), workspace: resolved };
  }
  const reason = "OpenCode health probe is not available in this route";
  return { cloudHealth: null, workspace: { ...resolved, reason } };
}

const snapshotOf = <Report extends Health>(
  { connectEnabled }: ConnectState,
  cloudMcpPresent: boolean,
  cloudHealth: Report | null,
  workspace: ConnectWorkspaceResolution,
): ConnectSnapshot<Report> => ({
  connectEnabled,
  connectCatalogEnabled: connectEnabled,
  cloudMcpPresent,
  cloudHealth,
  workspace,
});

type InspectionOptions = {
  maxBytes?: number;
  signal?: AbortSignal;
  runtimeConfigMaxBytes?: number;
};

/** For diagnostics: asks neither the engine nor the network. */
export async function inspectConnectSnapshot(
  config: ServerConfig,
  options: InspectionOptions = {},
): Promise<{ status: ConnectStateInspection["status"]; snapshot: ConnectSnapshot }> {
  const { status, state } = await inspectConnectState(config, options);
  const { cloudMcpPresent, complete } = await inspectConnectRuntime(config, state, options);
  const isReadable = status === "available" || status === "missing";
  return {
    status: isReadable && !complete ? "unreadable" : status,
    snapshot: snapshotOf(state, cloudMcpPresent, null, {
      resolution: "unknown",
      id: null,
      directory: null,
      reason: "Passive diagnostics inspection does not probe OpenCode health",
    }),
  };
}

/** Whether an entry for the rail is stored, and whether every source could be read. */
async function inspectConnectRuntime(
  config: ServerConfig,
  { cloudMcp }: ConnectState,
  { runtimeConfigMaxBytes, signal }: InspectionOptions,
) {
  if (cloudMcp) return { cloudMcpPresent: true, complete: true };
  const { status, config: record } = await inspectRuntimeOpencodeConfigState(config, {
    maxBytes: runtimeConfigMaxBytes,
    signal,
  });
  if (status === "unreadable" || status === "invalid-row") {
    return { cloudMcpPresent: false, complete: false };
  }
  const isStored = Object.hasOwn(runtimeMcpMap(record), OMBRELAY_CLOUD_MCP_NAME);
  return { cloudMcpPresent: isStored, complete: true };
}
