// What the capability rail, a higher layer, does when the engine starts, reloads or is sent its entry.
import { perServer } from "../../core/config/per-server.ts";
import type { WorkspaceInfo } from "../../core/config/workspace-info.ts";

export type RailHooks = {
  /** Called for each request that registers the rail, whether or not it was answered. */
  recordRegistrationPost(workspace: WorkspaceInfo, isAccepted: boolean): void;
  /** The engine has dropped its connections. */
  markOmbrelayCloudMcpStale(workspace: WorkspaceInfo): void;
  /** Delivers the stored entry again and logs what goes wrong. Never throws. */
  reconcile(workspace: WorkspaceInfo, trigger: "startup" | "engine_reload"): Promise<void>;
};

/** Set at the server's start. */
export const railHooks = perServer<RailHooks>();
