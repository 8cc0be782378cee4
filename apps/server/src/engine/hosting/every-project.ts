// MCP servers belong to the whole app, while the engine runs them in each project by itself. One that
// is removed, switched off or signed out of must stop everywhere at once; what is new waits for the
// projects' reloads.
import { firstOf } from "@ombrelay/foundation/async/first-of";
import type { ServerConfig } from "../../core/config/server-config.ts";
import { isProject } from "../../core/config/workspace-info.ts";
import { deleteEngineMcpRegistration } from "../connectors/mcp-evidence.ts";
import {
  disconnectMcpFromOpencodeEngine,
  syncRuntimeMcpToOpencodeEngine,
} from "../connectors/mcp-registration.ts";
import { engineMcpEvidence } from "../connectors/mcp-server-state.ts";

/** An engine that hangs on one project doesn't hold up whoever made the change. */
const LONGEST_WAIT_MS = 2000;

const workspacesWith = (config: ServerConfig, name: string) =>
  config.workspaces.filter((workspace) => {
    if (workspace.missing || !config.engineInstances.has(workspace)) return false;
    // Another computer's engine has only what was handed to it from here.
    const handedOver = engineMcpEvidence(config, undefined, workspace)?.signIns;
    return isProject(workspace) || handedOver?.has(name);
  });

/** Never rejects: a failure is in the log, and in the engine's list. */
export async function startMcpServerEverywhere(config: ServerConfig, name: string): Promise<void> {
  const options = { onlyNames: [name], throwOnFailure: false };
  const started = workspacesWith(config, name).map((workspace) =>
    syncRuntimeMcpToOpencodeEngine(config, workspace, options),
  );
  await Promise.allSettled(started);
}

/** A failure is ignored: the next reload drops the server. */
export async function stopMcpServerEverywhere(config: ServerConfig, name: string): Promise<void> {
  const stopped = workspacesWith(config, name).map((workspace) => {
    deleteEngineMcpRegistration(config, undefined, workspace, name);
    return disconnectMcpFromOpencodeEngine(config, workspace, name).catch(() => {});
  });
  await firstOf(Promise.all(stopped), { ms: LONGEST_WAIT_MS });
}
