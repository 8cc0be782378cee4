// Whether the agent gets the tools that publish and read artifacts, and whether the running engine
// has them. The engine only picks up a change when it reloads.

import { perServer } from "../../core/config/per-server.ts";
import type { ServerConfig } from "../../core/config/server-config.ts";
import { getArtifactsPort } from "../../core/desktop-slots/artifacts-port.ts";
import { readStoredArtifactsOffer } from "../../core/state/app-rows.ts";

/** They are offered until the cloud says otherwise. */
export const artifactsOffered = async (config: ServerConfig): Promise<boolean> =>
  getArtifactsPort() !== null && (await readStoredArtifactsOffer(config)) !== "not-offered";

const builtWith = perServer<boolean>();

/** `startedWith` is the result for an engine that hasn't reloaded since it started. */
export function engineOffersArtifacts(config: ServerConfig, startedWith: boolean): boolean {
  return builtWith.getOrCreate(config, () => startedWith);
}

/** Call this after the engine has reloaded its configuration. */
export async function noteEngineRebuilt(config: ServerConfig): Promise<void> {
  builtWith.set(config, await artifactsOffered(config));
}
