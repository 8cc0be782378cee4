/*
 * Builds a sample workspace and a configuration holding such workspaces, with new engine instances
 * for each call.
 */
import type { ServerConfig } from "../../config/server-config.ts";
import type { WorkspaceInfo } from "../../config/workspace-info.ts";
import { createEngineInstances } from "../instances.ts";

export const project = (baseUrl: string, more: Partial<WorkspaceInfo> = {}): WorkspaceInfo => ({
  id: "ws_1",
  name: "Site",
  path: "/projects/50%25 off",
  preset: "starter",
  workspaceType: "local",
  baseUrl,
  opencodeUsername: "me",
  opencodePassword: "secret",
  ...more,
});

/**
 * The cast hides that just these two fields are set; reading another gives undefined.
 */
export const configOf = (...workspaces: WorkspaceInfo[]) =>
  ({ workspaces, engineInstances: createEngineInstances() }) as ServerConfig;
