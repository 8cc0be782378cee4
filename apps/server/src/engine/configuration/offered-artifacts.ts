// Whether the agent gets the tools that publish and read artifacts, and whether the running engine
// has them. The engine only picks up a change when it reloads.

import type { ServerConfig } from "../../core/config/server-config.ts";
import { getArtifactsPort } from "../../core/desktop-slots/artifacts-port.ts";
import { readStoredArtifactsOffer } from "../../core/state/app-rows.ts";

/** They are offered until the cloud says otherwise. */
export const artifactsOffered = async (config: ServerConfig): Promise<boolean> =>
  getArtifactsPort() !== null && (await readStoredArtifactsOffer(config)) !== "not-offered";

/** `startedWith` is the result for an engine that hasn't reloaded since it started. */
export function engineOffersArtifacts(config: ServerConfig, startedWith: boolean): boolean {
  return (config.engineHasArtifacts ??= startedWith);
}

/** Call this after the engine has reloaded its configuration. */
export async function noteEngineRebuilt(config: ServerConfig): Promise<void> {
  config.engineHasArtifacts = await artifactsOffered(config);
}
